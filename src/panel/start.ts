import { guard } from '../shell/guard';
import { $ } from '../shell/lookup';
import { nextTask } from '../shell/next-task';
import { zirivezSessionKey } from '../trading/zirivez-session';
import { wireChart } from './chart/wire-chart';
import { wireChartLayers } from './chart/wire-chart-layers';
import { wireChartPointer } from './chart/wire-chart-pointer';
import { wireOverlays } from './chart/wire-overlays';
import { wireQuickViews } from './chart/wire-quick-views';
import { wireViewport } from './chart/wire-viewport';
import { createPanel } from './create';
import { wireApiData } from './data/wire-api-data';
import { wireArchive } from './data/wire-archive';
import { wireCalendar } from './data/wire-calendar';
import { wireEarnings } from './data/wire-earnings';
import { wireFinviz } from './data/wire-finviz';
import { wireFxMacro } from './data/wire-fxmacro';
import { wireNasdaq100 } from './data/wire-nasdaq100';
import { wireStatistics } from './data/wire-statistics';
import { wireConfirmation } from './journal/wire-confirmation';
import { wireJournal } from './journal/wire-journal';
import { wireJournalGrades } from './journal/wire-journal-grades';
import { wireJournalLogs } from './journal/wire-journal-logs';
import { wireJournalPanel } from './journal/wire-journal-panel';
import { wireJournalReasons } from './journal/wire-journal-reasons';
import { wireJournalSpeech } from './journal/wire-journal-speech';
import { wireJournalStatistics } from './journal/wire-journal-statistics';
import { wireJournalTrade } from './journal/wire-journal-trade';
import { startProviderProbe } from './market/provider-probe';
import { wireChartFeed } from './market/wire-chart-feed';
import { wireIbkrHistory } from './market/wire-ibkr-history';
import { wireMarket } from './market/wire-market';
import { wireRelays } from './market/wire-relays';
import { wireSession } from './market/wire-session';
import { wireStockHistory } from './market/wire-stock-history';
import type { Panel } from './panel';
import { wireAlertLog, wireAlerts } from './tables/wire-alerts';
import { wireConditions } from './tables/wire-conditions';
import { wireDetached } from './tables/wire-detached';
import { wirePass } from './tables/wire-pass';
import { wireTables } from './tables/wire-tables';
import { wireTechnical } from './tables/wire-technical';
import { wireTrading } from './trading/wire-trading';
import { wireAndroid } from './wire-android';
import { wireLayout } from './wire-layout';

declare module './panel' {
  interface Panel {
    /** Asks the main window for the table that this window shows. */
    startDetachedTable?(): void;
  }
}

type Wires = Record<string, (panel: Panel) => void>;

/** The feature areas without which there is no market, in the order in which they are built. */
const marketWires: Wires = {
  layout: wireLayout,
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
  trading: wireTrading,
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
