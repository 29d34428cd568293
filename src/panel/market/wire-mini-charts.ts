/*
 * Connects the dock of small charts to the main chart in both directions. The main chart's
 * readings hook stores the latest moment, which is turned into a description of the chart for the
 * dock to follow; a click on a card comes back as a change of contract or unit. The dock's code is
 * imported on the first click, while the choice of a card and its price and history hooks are
 * wired at once and work without it. The object published on the panel carries the dock and the
 * last MNQ charts between these parts.
 */
import type { ChartMoment } from '../../chart/chart-input';
import { baskets, miniPanels, timeframeCount } from '../../chart/mini/baskets';
import { cardHistory } from '../../chart/mini/card-history';
import type { MainChart, MiniCharts } from '../../chart/mini/mini-charts';
import { type RememberedMnq, rememberMnq } from '../../chart/mini/remembered-mnq';
import { lacksDays, readMiniTimeframe } from '../../chart/mini/unit-view';
import { equityChartPrice } from '../../feeds/equity-price';
import { selectedMiniHistory } from '../../feeds/mini/selected-history';
import { contractRoot, createMiniSelection } from '../../feeds/mini/selection';
import { needsIbkrReplay } from '../../replay/broker/ticker-list';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { displayedPrice } from '../../tables-alerts/price-header';
import type { PanelChart } from '../chart/wire-chart';
import type { Panel } from '../panel';
import { depart } from '../trading/depart';

/** The mini charts as the other features reach them. */
export interface PanelMiniCharts {
  /** Absent until one of its panels has been opened. */
  dock?: MiniCharts;
  /**
   * Stays set after the main chart has moved to another contract, which is when the dock needs it.
   */
  lastMnq?: RememberedMnq;
  /** Keeps the MNQ chart before another contract takes its place. */
  rememberMiniMnq(): void;
}

declare module '../panel' {
  interface Panel {
    /** Absent in a detached table and inside the broker's page. */
    miniCharts?: PanelMiniCharts;
  }
}

/** Connects the dock of mini charts, whose code is loaded when it first opens, and the choice of a card. */
export function wireMiniCharts(panel: Panel): void {
  const { chart, mode } = panel;
  // The chart has to be wired before this runs. Without it, or when embedded, the controls go and
  // panel.miniCharts stays absent, so callers must allow for that.
  if (!chart || mode.embedded) {
    $('chart-mini-controls')?.remove();
    return;
  }
  const minis: PanelMiniCharts = {
    rememberMiniMnq() {
      // When there is nothing to remember now, the earlier charts are kept and not overwritten
      // with undefined.
      minis.lastMnq = rememberMnq(panel.market, panel.preferredContract, Date.now()) ?? minis.lastMnq;
    },
  };
  panel.miniCharts = minis;
  // Done once, at wiring, so the broker replay must already be on the panel to receive these
  // symbols.
  panel.brokerReplay?.watchlistSymbols.push(...baskets.flatMap(({ symbols }) => symbols), 'MNQ');
  const selectMiniChartSymbol = wireSelection(panel, chart, minis);
  let shown: ChartMoment | undefined;
  let loading: Promise<MiniCharts> | undefined;

  async function load(): Promise<MiniCharts> {
    const [{ setupMiniCharts }, { createPanelMiniFeed }] = await Promise.all([
      import('../../chart/mini/mini-charts'),
      import('./mini-feed'),
    ]);
    const dock = setupMiniCharts({
      settings: panel.settings,
      createFeed: onChange => createPanelMiniFeed(panel, onChange),
      openIbkr: panel.ibkr?.open,
      openFinviz: panel.finviz?.open,
      selectMainSymbol: selectMiniChartSymbol,
      // Does nothing until the chart has reported a first moment. The assertion on chart is needed
      // because a hoisted function declaration loses the narrowing of the early return above.
      selectMainFrame: key => shown && selectMiniChartFrame(chart!, shown, key),
      readMnqSnapshot: minutes => minis.lastMnq?.snapshots.get(minutes),
    });
    panel.onPageHide('mini charts', dock.dispose);
    // The dock is published only after the settings are restored, so the readings hook and other
    // features do not meet it before then.
    await guard('settings', panel.settings.restore);
    minis.dock = dock;
    return dock;
  }

  for (const key of miniPanels)
    $(`chart-mini-${key}`)!.addEventListener('click', async () => {
      // The promise is kept, not the finished dock, so a second click during the import waits for
      // the same load and does not build a second dock.
      loading ??= load();
      const dock = await loading;
      // Follows before it toggles, so a panel that opens already has the main chart's current
      // state. The hook skips a closed dock, which may therefore be behind.
      if (shown) dock.follow(mainChart(panel, shown));
      dock.toggle(key);
      panel.scheduleChartRender();
    });
  chart.hook('readings', moment => {
    // Stored even while the dock is closed or not loaded, for the click that opens it.
    shown = moment;
    if (minis.dock?.isOpen()) minis.dock.follow(mainChart(panel, moment));
  });
}

/**
 * The cutoff counts only for a chart that is scrolled back. With no endTime it is passed as
 * undefined.
 */
function unitView({ market, now, endTime, cutoff }: ChartMoment, key: string) {
  return readMiniTimeframe(market, key, now, endTime === undefined ? undefined : cutoff);
}

function mainChart(panel: Panel, moment: ChartMoment): MainChart {
  const { market, unitKey, live, endTime } = moment;
  const symbol = market?.contract?.name;
  const { options } = $<HTMLSelectElement>('chart-frame')!;
  function read(key: string) {
    const view = unitView(moment, key);
    // Only the daily unit of a live chart that is not scrolled back may ask for more history; a
    // replay or an older view must not trigger a load.
    const state = key === '1d' && live && endTime === undefined ? panel.market : undefined;
    // Only requests the missing days. The view is returned as it is, and a later read picks up
    // what has arrived.
    if (state && lacksDays(state, view)) panel.refreshChartHistory?.(state, timeframeCount);
    return view;
  }
  // Read again for each moment, because options can be enabled or disabled in between.
  const allowed = [...options].filter(({ disabled }) => !disabled).map(({ value }) => value);
  return {
    activeSymbol: symbol && contractRoot(symbol),
    replayAt: market?.replayTime,
    replayContext: panel.brokerReplay?.miniContext(),
    units: { active: unitKey, symbol, read, allowed },
  };
}

/** A chart that is scrolled back stays at the time that it shows. */
function selectMiniChartFrame(chart: PanelChart, shown: ChartMoment, key: string): void {
  if (key === chart.unitKey()) return;
  // The bar is looked up before the unit changes. A chart scrolled back to an earlier day and
  // switched to another unit goes to the last bar of that unit's view; if the view is empty it
  // goes to live.
  const viewed = shown.endTime === undefined ? undefined : unitView(shown, key)?.bars.at(-1);
  chart.setChartUnit(key);
  if (viewed) chart.navigation.toBar(viewed.time);
  else chart.navigation.toLive();
}

function wireSelection(panel: Panel, chart: PanelChart, minis: PanelMiniCharts) {
  const selection = createMiniSelection({
    state: panel,
    storage: panel.local,
    useIB: !panel.mode.android,
    lastMnq: () => minis.lastMnq,
    readCard: symbol => minis.dock?.read(symbol),
    // Turns the two callbacks of depart into one answer that can be awaited: true when the
    // contract may be left, false when the trader stays.
    mayLeave: () =>
      new Promise(answer =>
        depart(
          panel,
          'contract',
          () => answer(true),
          () => answer(false),
        ),
      ),
    selectMainContract: async ({ id, provider }, card) =>
      panel.live?.selectMainContract(id, card, false, provider),
    requestChart: panel.scheduleChartRender,
  });
  if (!panel.mode.android)
    panel.local.onChanged.addListener(changes => void selection.receiveMiniSelection(changes));

  chart.source(
    30,
    cardHistory(() => panel.market),
  );
  // No bar during a replay, where a price from the live selection would not fit the replayed time.
  panel.miniSelectionBar = () =>
    panel.replayMarket ? undefined : selectedMiniHistory(panel.market, chart.unitKey(), Date.now())?.at(-1);
  // Only fills a gap: a moment that already has a last price keeps it.
  chart.hook('price', moment => {
    const bar = moment.last ? undefined : panel.miniSelectionBar?.();
    if (bar) moment.last = equityChartPrice(panel.market!, displayedPrice(undefined, bar), moment.now);
  });

  // Three routes: without a replay the selection changes the contract; a broker replay switches
  // instrument and keeps the chart's bar count; any other replay just returns what needsIbkrReplay
  // answers for the symbol.
  return async (symbol: string): Promise<string | undefined> => {
    if (!panel.replayMarket) return selection.selectMiniChartSymbol(symbol);
    return panel.brokerReplay
      ? panel.brokerReplay.selectInstrument(symbol, chart.barCount())
      : needsIbkrReplay(symbol);
  };
}
