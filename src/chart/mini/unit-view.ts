import { chartFeedNames } from '../../feeds/feed-names';
import type { LiveMarketState, MarketState } from '../../feeds/types';
import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import { barEnd } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
import { chartBars } from '../chart-data';
import { displayChartSeries } from '../series/displayed-series';
import { timeframeCount } from './baskets';

/** The candles of one unit card. The list stays the same one while its bars do. */
export interface MiniUnitView {
  bars: readonly Bar[];
  tickSize: number;
  source: string;
  historyStatus?: string;
}

const miniTimeframeViews = new WeakMap<MarketState, Map<string, readonly Bar[]>>();
const shownFields = ['time', 'o', 'h', 'l', 'c', 'v', 'fallbackSource', 'continuous'] as const;

/** The market writes into its bars: the card gets copies, and new ones only after a change. */
function steadyBars(state: MarketState, key: string, bars: readonly Bar[]): readonly Bar[] {
  const views = miniTimeframeViews.get(state) ?? new Map<string, readonly Bar[]>();
  const known = views.get(key);
  const isSame =
    known?.length === bars.length &&
    bars.every((bar, index) => shownFields.every(field => bar[field] === known[index][field]));
  if (isSame) return known;
  const copies = bars.map(bar => ({ ...bar }));
  miniTimeframeViews.set(state, views.set(key, copies));
  return copies;
}

/** Where a live market has more bars of a unit, best first. */
function olderLists(state: LiveMarketState, key: string, series: BarSeries | undefined) {
  const days = key === '1d' ? state.brokerDailyHistory?.bars : undefined;
  return [series?.chartArchive, series?.indicatorHistory, state.brokerChartArchives?.get(key)?.bars, days];
}

/** The last candles of a market in a unit: up to now, or up to the time that the chart is scrolled back to. */
export function readMiniTimeframe(
  state: MarketState | undefined,
  key: string,
  now: number,
  historicalEnd?: number,
): MiniUnitView | undefined {
  const unit = frames.find(frame => frame.key === key);
  const live = state?.replayTime === undefined ? state : undefined;
  if (!state?.contract || !unit || (key === 'tick' && !live)) return undefined;
  // Live, what the feed has sent has happened, also where this computer's clock is behind.
  const cutoff = historicalEnd ?? (live ? Infinity : now);
  const grid = state.replayTime === undefined ? undefined : state.grids?.get(key);
  const hasEnded = (bar: Bar) => (bar.endTime ?? grid?.endTime(bar.time) ?? barEnd(unit, bar)) <= cutoff;
  function ended(bars: readonly Bar[] = []): Bar[] {
    let end = firstBarFrom(bars, cutoff + 1);
    while (end > 0 && !hasEnded(bars[end - 1])) end--;
    return bars.slice(Math.max(0, end - timeframeCount), end);
  }

  const series = displayChartSeries(state, key, now);
  const forming = series?.current;
  const isKept = forming && forming.time <= cutoff && (historicalEnd === undefined || hasEnded(forming));
  const current = isKept ? forming : undefined;
  let closed = ended(series?.closed);
  const shown = () => chartBars({ closed, current }, timeframeCount);
  if (live && key !== 'tick') {
    for (const older of olderLists(live, key, series))
      if (older && shown().length < timeframeCount) closed = mergeBars(ended(older), closed, timeframeCount);
    const days = key === '1d' ? live.finvizDailyHistory?.bars : undefined;
    const first = (closed[0] ?? current)?.time ?? Infinity;
    if (days) closed = [...ended(days.slice(0, firstBarFrom(days, first))), ...closed];
  }

  const bars = steadyBars(state, key, shown());
  const names = live ? bars.map(bar => bar.fallbackSource ?? chartFeedNames[live.feedProvider]) : ['Replay'];
  const isLoading = live && (!live.historyLoaded || (key === '1d' && live.brokerDailyHistory?.pending));
  const loading = isLoading && !bars.length ? 'Chargement des bougies…' : undefined;
  return {
    bars,
    tickSize: state.contract.tickSize,
    source: [...new Set(names)].join(' + '),
    historyStatus: bars.some(bar => bar.continuous) ? 'Contrat continu inclus' : loading,
  };
}

/** Whether a relay's market should be asked for the days of a daily card. */
export function lacksDays(state: LiveMarketState, view: MiniUnitView | undefined): boolean {
  const isUp = Boolean(state.feedConnected || state.historyLoaded);
  return isUp && state.feedProvider !== 'zirivez' && (view?.bars.length ?? 0) < timeframeCount;
}
