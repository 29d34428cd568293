import { readDecimalCommas } from '../shell/decimal-comma';
import { followFileFields } from '../shell/file-fields';
import { guard } from '../shell/guard';
import { offerPackedDialogs } from '../shell/layout/packed-dialogs';
import { $ } from '../shell/lookup';
import { nextTask } from '../shell/next-task';
import { after } from '../shell/worker-clock';
import { waitingForMain } from '../tables-alerts/detached/table-channel';
import { zirivezSessionKey } from '../trading/zirivez-session';
import { build, type Wires } from './build';
import { wireChart } from './chart/wire-chart';
import { wireChartLayers } from './chart/wire-chart-layers';
import { wireChartPointer } from './chart/wire-chart-pointer';
import { wireOverlays } from './chart/wire-overlays';
import { createPanel } from './create';
import { wireApiData } from './data/wire-api-data';
import { startProviderProbe } from './market/provider-probe';
import { wireChartFeed } from './market/wire-chart-feed';
import { wireIbkrHistory } from './market/wire-ibkr-history';
import { wireMarket } from './market/wire-market';
import { wireRelays } from './market/wire-relays';
import { wireSession } from './market/wire-session';
import type { Panel } from './panel';
import { wireAlertLog, wireAlerts } from './tables/wire-alerts';
import { wireConditions } from './tables/wire-conditions';
import { wirePass } from './tables/wire-pass';
import { wireTableRows, wireTables } from './tables/wire-tables';
import { wireLayout } from './wire-layout';

declare module './panel' {
  interface Panel {
    /** Asks the main window for the table that this window shows. */
    startDetachedTable?(): void;
    /** The chart is there before all else: what can't be seen meanwhile isn't drawn. */
    isOpening?: boolean;
    /** Not all features are built yet, or have their settings. */
    isBuilding?: boolean;
    /** Ends when they are, or after some seconds in any case. */
    untilBuilt?: Promise<void>;
  }
}

/** The feature areas without which there is no market, in the order in which they are built. */
const marketWires: Wires = {
  session: wireSession,
  'early sign-in': panel => void panel.zirivez?.connectAhead(),
  layout: wireLayout,
  'API data': wireApiData,
  alerts: wireAlerts,
  conditions: wireConditions,
  market: wireMarket,
  chart: wireChart,
  'chart layers': wireChartLayers,
  'chart pointer': wireChartPointer,
  tables: wireTables,
  overlays: wireOverlays,
  pass: wirePass,
  relays: wireRelays,
  'chart feed': wireChartFeed,
  'IBKR history': wireIbkrHistory,
  'alert log': wireAlertLog,
};

/** What the first candle does without: it is built while the code of the other areas arrives. */
const hiddenWires: Wires = { 'table rows': wireTableRows };

function showVersion({ mode }: Panel): void {
  document.title = mode.windowTitle;
  const label = $('program-version');
  if (!mode.version || !label) return;
  label.textContent = `v${mode.version}`;
  label.hidden = false;
}

function setOpening(panel: Panel, isOpening: boolean): void {
  panel.isOpening = isOpening;
  $('market')!.toggleAttribute('data-opening', isOpening);
}

/** How long in ms the rest of the panel waits for a market that may never come. */
const longestWait = 1500;

/** How long in ms what the panel doesn't need for its start waits for it at most. */
const longestBuilding = 5000;

/** Ends once the chart has drawn candles and the browser has shown them. */
function firstCandles(panel: Panel): Promise<void> {
  return new Promise(resolve => {
    let isWaiting = true;
    after(longestWait, resolve);
    panel.chart?.hook('after', ({ market }) => {
      if (!isWaiting || !market?.last || !market.series.get(panel.chart!.unitKey())?.closed.length) return;
      isWaiting = false;
      void nextTask().then(resolve);
    });
    panel.scheduleChartRender();
  });
}

/** Builds the panel, brings back the trader's settings and connects as soon as there is a chart to fill. */
export async function startPanel(): Promise<Panel> {
  offerPackedDialogs(document);
  followFileFields(document);
  readDecimalCommas(document);
  const panel = createPanel();
  panel.isBuilding = true;
  let endBuilding = () => {};
  panel.untilBuilt = new Promise(resolve => {
    endBuilding = resolve;
    after(longestBuilding, resolve);
  });
  showVersion(panel);
  const { detached } = panel.mode;
  if (detached) {
    document.body.dataset.tableau = detached;
    panel.status(waitingForMain, 'warn');
  }
  setOpening(panel, !detached);
  // The sign-in goes on meanwhile.
  const failed: string[] = [];
  const noteFailed = (name: string) => failed.push(name);
  await build(panel, marketWires, noteFailed, nextTask);
  const [stored, sessions] = await Promise.all([
    guard('settings', panel.settings.restore),
    guard('session', () => panel.session.get(zirivezSessionKey)),
  ]);
  panel.zirivez?.syncZirivezConnectionControls();
  panel.zirivez?.followSession();
  const connection = detached
    ? undefined
    : panel.zirivez?.firstConnection(sessions?.[zirivezSessionKey], stored?.savedLogin);

  // The chart is shown first, but takes no click before all that answers one is there.
  const market = $('market')!;
  market.inert = true;
  market.hidden = Boolean(detached);
  if (!detached) await firstCandles(panel);

  const [{ laterWires, createFailedParts }, desktop] = await Promise.all([
    import('./later-wires'),
    panel.mode.android ? undefined : import('./desktop-wires'),
    build(panel, hiddenWires, noteFailed),
  ]);
  const tellFailed = createFailedParts(panel);
  await build(panel, laterWires(desktop), tellFailed);
  // The line for it is part of the order desk.
  for (const name of failed) tellFailed(name);
  await guard('settings', panel.settings.restore);
  panel.isBuilding = false;
  endBuilding();
  setOpening(panel, false);
  market.hidden = false;
  market.inert = false;
  $('connected-tools')!.hidden = Boolean(detached);
  panel.scheduleRender();
  panel.scheduleChartRender();
  if (detached) panel.startDetachedTable?.();
  else startProviderProbe(panel);
  await connection;
  return panel;
}
