import type { MarketState } from '../../feeds/types';
import { biasOrder } from '../../journal/pass/bias-chain';
import { frames } from '../../market-time/time/frames';
import { type MacroMarkets, setupMacroMarkets } from '../../nasdaq100/confirmation/index-quotes';
import { setupNasdaqLeadersBias } from '../../nasdaq100/confirmation/leaders-reader';
import type { LeadersReading } from '../../nasdaq100/confirmation/leaders-reading';
import { applyMarketConfirmation } from '../../nasdaq100/confirmation/market-confirmation';
import { createComparisonCatalogue } from '../../nasdaq100/correlation/catalogue';
import { comparisonsLayer } from '../../nasdaq100/correlation/chart-layer';
import { setupCorrelationBars } from '../../nasdaq100/correlation/relay-bars';
import { type CorrelationSync, setupMarketCorrelation } from '../../nasdaq100/correlation/study';
import type { CorrelationSummary } from '../../nasdaq100/correlation/summary';
import { isNqHistoryContract } from '../../recognition/archive/nq-contract';
import { $ } from '../../shell/lookup';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** The horizon of the study on a unit that has no length. */
const usualMinutes = 30;

/** The page inside VevozudU links no relay, but reads the one that the main window has linked. */
const readsRelays = ({ mode }: Panel): boolean => !mode.android && !mode.detached;

/** Lets other markets and the heaviest companies of the index confirm or weaken the journal's bias. */
export function wireConfirmation(panel: Panel): void {
  const { chart, pass, journal, journalReaders } = panel;
  if (!chart || !pass || !journal) return;
  const syncCorrelation = wireCorrelation(panel);
  const followed = setupNasdaqLeadersBias(panel.scheduleRender);
  panel.onPageHide('Nasdaq-100 leaders', followed.cancel);
  const indices = readsRelays(panel) ? setupMacroMarkets(panel.scheduleRender) : undefined;
  if (indices) panel.onPageHide('indices', indices.stop);

  let leaders: LeadersReading | undefined;
  let macroMarkets: MacroMarkets | undefined;
  /** What the other markets say over some minutes, each asked once a pass. */
  let readings = new Map<number, CorrelationSummary | undefined>();
  let correlationOver = (_minutes: number): CorrelationSummary | undefined => undefined;

  pass.add(passOrder.correlations, 'correlations', ({ market, now, live, replay }) => {
    const { synced, isEnabled } = syncCorrelation(market, now);
    const history = isEnabled && !replay ? (journalReaders.tradeCandles?.('5m', now)?.closed ?? []) : [];
    synced.study(history, frames.find(({ key }) => key === chart.unitKey())?.minutes ?? usualMinutes);
    readings = new Map();
    correlationOver = minutes => (live ? synced.read(history, minutes) : undefined);
    leaders = live && !replay && isNqHistoryContract(market?.contract) ? followed.read(now) : undefined;
    const quotes = live && !replay ? indices?.read(now) : undefined;
    // Where no relay can be linked, nobody needs to read that it isn't.
    macroMarkets = quotes?.speech || panel.mode.showProviderLogins ? quotes : undefined;
  });
  journalReaders.nasdaqLeaders = () => leaders?.rows;
  journalReaders.macroMarkets = () => macroMarkets;
  journal.adjust(biasOrder.confirmation, 'market confirmation', (plan, { minutes }) => {
    if (!readings.has(minutes)) readings.set(minutes, correlationOver(minutes));
    return applyMarketConfirmation(plan, readings.get(minutes), leaders);
  });
}

/** The comparison with other markets: its dialog and its lines on the chart. Gives back what follows the market. */
function wireCorrelation(panel: Panel) {
  const chart = panel.chart!;
  const relay = readsRelays(panel) ? setupCorrelationBars(panel.scheduleRender) : undefined;
  if (relay) panel.onPageHide('comparisons', relay.stop);
  const correlation = setupMarketCorrelation({
    $,
    settings: panel.settings,
    update: panel.scheduleRender,
    readFallback: relay?.read,
  });
  const readCatalogue = createComparisonCatalogue({
    token: () => panel.token,
    loaded: () => (panel.market?.feedProvider === 'zirivez' ? panel.contracts : undefined),
    favourites: () => panel.favoriteContracts,
    changed: panel.scheduleRender,
  });

  /** End of the last candle on screen while the trader looks back. */
  let endTime: number | undefined;
  function sync(market: MarketState | undefined, now: number): CorrelationSync {
    const { contract, replayTime } = market ?? {};
    const replay = replayTime !== undefined;
    return correlation.sync({
      token: panel.token,
      contracts: readCatalogue(!replay && contract !== undefined && correlation.hasSelected('MCL')),
      contract,
      now,
      unitKey: chart.unitKey(),
      count: chart.barCount(),
      endTime,
      replay,
    });
  }

  let plot: CorrelationSync['plot'] = [];
  chart.hook('compare', moment => {
    endTime = moment.endTime === undefined ? undefined : moment.cutoff;
    plot = sync(moment.market, moment.now).plot;
  });
  chart.layer(comparisonsLayer(() => plot, correlation.drawLegend));
  return (market: MarketState | undefined, now: number) => ({
    synced: sync(market, now),
    isEnabled: correlation.enabled(),
  });
}
