import type { LiveMarketState, MarketState } from '../feeds/types';
import { firstBarFrom, mergeBars } from '../market-time/bars';
import { barEnd } from '../market-time/clock';
import { frames } from '../market-time/frames';
import type { Bar, BarSeries, Frame } from '../market-time/types';
import { chartBars } from './chart-data';
import { displayChartSeries } from './displayed-series';

const viewBars = 60;
const feedNames = { zirivez: 'VevozudU', ibkr: 'IBKR', rithmic: 'Rithmic' } as const;

/** The newest bars of one unit, for a small card. */
export interface MiniUnitView {
  bars: readonly Bar[];
  tickSize?: number;
  /** Names of the providers, or "Replay". */
  source: string;
  historyStatus?: string;
  /** A relay feed should load this many daily bars: the reader only says so, the caller asks for them. */
  wantedDays?: number;
}

/** What the features around the market know beside it. */
export interface MiniUnitSources {
  /** Older bars that a feed has brought for a unit, the preferred list first. */
  olderBars?(state: LiveMarketState, key: string): readonly (readonly Bar[])[];
  /** Daily bars of another provider, for the days before those of the feed. */
  fallbackDays?(state: LiveMarketState): readonly Bar[];
  isLoadingDays?(state: LiveMarketState): boolean;
  /** Units of a replay that the live chart does not have. */
  replayUnit?(key: string): Frame | undefined;
}

const views = new WeakMap<MarketState, Map<string, MiniUnitView>>();

/** The 60 bars of a unit at `now`, or as they were when the chart views the past (`historicalEnd`). */
export function readMiniTimeframe(
  state: MarketState | undefined,
  key: string,
  now: number,
  historicalEnd?: number,
  sources: MiniUnitSources = {},
): MiniUnitView | undefined {
  const replay = state?.replayTime !== undefined;
  const unit = frames.find(frame => frame.key === key) ?? (replay ? sources.replayUnit?.(key) : undefined);
  if (!state?.contract || !unit || (replay && key === 'tick')) return undefined;
  const cutoff = historicalEnd ?? now;
  const series = displayChartSeries(state, key, now);
  const bars = unitBars(state, unit, series, cutoff, historicalEnd !== undefined, sources);

  const view: MiniUnitView = {
    bars: keepBars(views.get(state)?.get(key)?.bars, bars),
    tickSize: state.contract.tickSize,
    source: replay ? 'Replay' : '',
  };
  if (state.replayTime === undefined) {
    const feed = feedNames[state.feedProvider];
    view.source = [...new Set(bars.map(bar => bar.fallbackSource ?? feed))].join(' + ') || feed;
    const isLoading = !state.historyLoaded || (key === '1d' && sources.isLoadingDays?.(state));
    if (!bars.length && isLoading) view.historyStatus = 'Chargement des bougies…';
    const canAsk = state.feedProvider !== 'zirivez' && (state.feedConnected || state.historyLoaded);
    if (canAsk && key === '1d' && historicalEnd === undefined && bars.length < viewBars)
      view.wantedDays = viewBars;
  }
  if (bars.some(bar => bar.continuous)) view.historyStatus = 'Contrat continu inclus';

  let units = views.get(state);
  if (!units) views.set(state, (units = new Map()));
  units.set(key, view);
  return view;
}

function unitBars(
  state: MarketState,
  unit: Frame,
  series: BarSeries | undefined,
  cutoff: number,
  isPast: boolean,
  { olderBars, fallbackDays }: MiniUnitSources,
): Bar[] {
  const isTick = unit.key === 'tick';
  const ended = (bars: readonly Bar[]) => {
    let end = firstBarFrom(bars, cutoff + 1);
    while (end > 0 && barEnd(unit, bars[end - 1]) > cutoff) end--;
    return bars.slice(Math.max(0, end - viewBars), end);
  };
  let current = series?.current;
  const mustHaveEnded = isPast || isTick;
  if (current && (current.time > cutoff || (mustHaveEnded && barEnd(unit, current) > cutoff)))
    current = undefined;
  let closed = ended(series?.closed ?? []);
  // 100-tick candles may share a start time, so they are never merged by it.
  if (isTick) return current ? [...closed.slice(1 - viewBars), current] : closed;

  if (state.replayTime === undefined) {
    const held = () => closed.length + (current ? 1 : 0);
    const lists = [series?.chartArchive, series?.indicatorHistory, ...(olderBars?.(state, unit.key) ?? [])];
    for (const list of lists)
      if (list && held() < viewBars) closed = mergeBars(ended(list), closed, viewBars);
    if (unit.key === '1d' && held() < viewBars) {
      const first = (closed[0] ?? current)?.time ?? Number.POSITIVE_INFINITY;
      const days = (fallbackDays?.(state) ?? []).filter(({ time }) => time < first);
      closed = mergeBars(ended(days), closed, viewBars);
    }
  }
  return chartBars({ closed, current }, viewBars, cutoff);
}

const compared = ['time', 'o', 'h', 'l', 'c', 'v', 'fallbackSource', 'continuous'] as const;

/** The list shown before when nothing in it has changed, so that a card need not be redrawn; else copies. */
function keepBars(known: readonly Bar[] | undefined, bars: readonly Bar[]): readonly Bar[] {
  const isSame =
    known?.length === bars.length &&
    bars.every((bar, index) => compared.every(field => bar[field] === known[index][field]));
  return isSame ? known : bars.map(bar => ({ ...bar }));
}
