import { guard } from '../shell/guard';
import { $ } from '../shell/lookup';
import { nextTask } from '../shell/next-task';
import { zirivezSessionKey } from '../trading/zirivez-session';
import { createPanel } from './create';
import type { Panel } from './panel';
import { startProviderProbe } from './provider-probe';
import { wireAlertLog, wireAlerts } from './wire-alerts';
import { wireAndroid } from './wire-android';
import { wireApiData } from './wire-api-data';
import { wireArchive } from './wire-archive';
import { wireCalendar } from './wire-calendar';
import { wireChart } from './wire-chart';
import { wireChartFeed } from './wire-chart-feed';
import { wireChartLayers } from './wire-chart-layers';
import { wireChartPointer } from './wire-chart-pointer';
import { wireConditions } from './wire-conditions';
import { wireConfirmation } from './wire-confirmation';
import { wireDetached } from './wire-detached';
import { wireEarnings } from './wire-earnings';
import { wireFinviz } from './wire-finviz';
import { wireFxMacro } from './wire-fxmacro';
import { wireIbkrHistory } from './wire-ibkr-history';
import { wireJournal } from './wire-journal';
import { wireJournalGrades } from './wire-journal-grades';
import { wireJournalLogs } from './wire-journal-logs';
import { wireJournalPanel } from './wire-journal-panel';
import { wireJournalReasons } from './wire-journal-reasons';
import { wireJournalSpeech } from './wire-journal-speech';
import { wireJournalStatistics } from './wire-journal-statistics';
import { wireJournalTrade } from './wire-journal-trade';
import { wireMarket } from './wire-market';
import { wireNasdaq100 } from './wire-nasdaq100';
import { wireOverlays } from './wire-overlays';
import { wirePass } from './wire-pass';
import { wireQuickViews } from './wire-quick-views';
import { wireRelays } from './wire-relays';
import { wireSession } from './wire-session';
import { wireStatistics } from './wire-statistics';
import { wireStockHistory } from './wire-stock-history';
import { wireTables } from './wire-tables';
import { wireTechnical } from './wire-technical';
import { wireViewport } from './wire-viewport';

declare module './panel' {
  interface Panel {
    /** Asks the main window for the table that this window shows. */
    startDetachedTable?(): void;
  }
}

type Wires = Record<string, (panel: Panel) => void>;

/** The feature areas without which there is no market, in the order in which they are built. */
const marketWires: Wires = {
  'API data': wireApiData,
  alerts: wireAlerts,
  conditions: wireConditions,
  market: wireMarket,
  chart: wireChart,
  'chart layers': wireChartLayers,
  'chart pointer': wireChartPointer,
  session: wireSession,
  tables: wireTables,
  overlays: wireOverlays,
  pass: wirePass,
  relays: wireRelays,
  'chart feed': wireChartFeed,
  'IBKR history': wireIbkrHistory,
  'alert log': wireAlertLog,
};

/** The other feature areas, in their order: they are built while the market is on its way. */
const wires: Wires = {
  technical: wireTechnical,
  detached: wireDetached,
  'quick views': wireQuickViews,
  FXMacroData: wireFxMacro,
  earnings: wireEarnings,
  finviz: wireFinviz,
  'stock history': wireStockHistory,
  'NQ archive': wireArchive,
  statistics: wireStatistics,
  calendar: wireCalendar,
  'Nasdaq-100': wireNasdaq100,
  journal: wireJournal,
  'journal panel': wireJournalPanel,
  'journal statistics': wireJournalStatistics,
  'journal speech': wireJournalSpeech,
  'journal grades': wireJournalGrades,
  'journal reasons': wireJournalReasons,
  'journal trade': wireJournalTrade,
  'journal logs': wireJournalLogs,
  confirmation: wireConfirmation,
  viewport: wireViewport,
  android: wireAndroid,
};

/** Longest work in ms before the page may answer. */
const longestWork = 30;

function showVersion({ mode }: Panel): void {
  document.title = mode.windowTitle;
  const label = $('program-version');
  if (!mode.version || !label) return;
  label.textContent = `v${mode.version}`;
  label.hidden = false;
}

async function build(panel: Panel, features: Wires): Promise<void> {
  let begin = performance.now();
  for (const [name, wire] of Object.entries(features)) {
    guard(name, () => wire(panel));
    // Each pause costs a frame of a page that nobody sees yet.
    if (performance.now() - begin < longestWork) continue;
    await nextTask();
    begin = performance.now();
  }
}

/** Builds the panel, brings back the trader's settings and connects as soon as there is a chart to fill. */
export async function startPanel(): Promise<Panel> {
  const panel = createPanel();
  showVersion(panel);
  await build(panel, marketWires);
  const [stored, sessions] = await Promise.all([
    guard('settings', panel.settings.restore),
    guard('session', () => panel.session.get(zirivezSessionKey)),
  ]);
  panel.zirivez?.syncZirivezConnectionControls();
  panel.zirivez?.followSession();
  const connection = panel.mode.detached
    ? undefined
    : panel.zirivez?.firstConnection(sessions?.[zirivezSessionKey], stored?.savedLogin);

  await build(panel, wires);
  await guard('settings', panel.settings.restore);
  $('market')!.hidden = false;
  $('connected-tools')!.hidden = Boolean(panel.mode.detached);
  panel.scheduleRender();
  panel.scheduleChartRender();
  if (panel.mode.detached) panel.startDetachedTable?.();
  else startProviderProbe(panel);
  await connection;
  return panel;
}
