import type { MarketState } from '../../../feeds/types';
import { barsWithin, soundPrices } from '../../../market-time/candles/bars';
import { minute } from '../../../market-time/time/clock';
import type { Bar, Span } from '../../../market-time/types';
import { isNqHistoryContract } from '../../../recognition/archive/nq-contract';
import { type ImpactMetrics, newsImpactMetrics } from './impact';

/** When a news item was published, as its source tells it. */
export interface NewsTime {
  time?: number;
  timePrecision?: string;
  /** The clock that gave the time. */
  timeBasis?: string;
  dateOnly?: boolean;
  allDay?: boolean;
}

/** Clocks that say when an item came here, not when it was published. */
const receptionClocks = ['first-seen', 'received', 'observation', 'capture'];

/** The moment of publication; undefined when only a date or a reception is known. */
export function newsPublicationTime(item: NewsTime): number | undefined {
  const { time, timePrecision, timeBasis = '', dateOnly, allDay } = item;
  if (dateOnly || allDay || timePrecision === 'day' || receptionClocks.includes(timeBasis)) return undefined;
  return Number.isFinite(time) && Math.abs(time!) <= 8.64e15 ? time : undefined;
}

/** The candles around a publication: `start` is its minute. */
export interface ReactionBounds extends Span {
  from: number;
}

/** From a quarter of an hour before a publication to so many minutes after it. */
export function newsReactionBounds(time: number, duration: number): ReactionBounds {
  const start = Math.floor(time / minute) * minute;
  return { from: start - 15 * minute, start, end: start + duration * minute };
}

const isSound = (bar: Bar, { from, end }: ReactionBounds) =>
  bar.time % minute === 0 && bar.time >= from && bar.time < end && soundPrices(bar);

/** The candles of a window as the shown market knows them at a time; none when it isn't the Nasdaq-100. */
export function newsReactionLiveBars(
  market: MarketState | undefined,
  bounds: ReactionBounds,
  publication: number,
  asOf: number,
): Bar[] {
  const series = market?.series.get('1m');
  if (!series || !isNqHistoryContract(market?.contract)) return [];
  const now = Math.min(asOf, market?.replayTime ?? asOf);
  const bars = new Map<number, Bar>();
  const add = ({ time, o, h, l, c }: Bar, forming: boolean) => bars.set(time, { time, o, h, l, c, forming });
  for (const list of [series.chartArchive, series.indicatorHistory, series.sessionMinutes, series.closed])
    for (const bar of barsWithin(list ?? [], undefined, bounds.from, bounds.end))
      if (bar.time + minute <= now && isSound(bar, bounds)) add(bar, false);

  const { current } = series;
  const quoted = Math.max(series.lastTradeTime || 0, market?.last?.time ?? 0);
  if (current && current.time <= now && current.time + minute > now && isSound(current, bounds))
    if (quoted >= publication && quoted >= current.time && quoted <= now) add(current, true);
  return [...bars.values()].sort((a, b) => a.time - b.time);
}

/** What the candles around a publication tell. */
export interface ReactionSummary {
  /** Closed candles before the publication's minute, and from it on. */
  before: number;
  after: number;
  forming: boolean;
  reaction?: ImpactMetrics;
}

/** Counts the candles and measures the move where the minutes on both sides of the publication are there. */
export function newsReactionSummary(
  bars: readonly Bar[],
  publication: number,
  bounds: ReactionBounds,
  asOf: number,
): ReactionSummary {
  const closed = bars.filter(bar => !bar.forming && bar.time + minute <= asOf && isSound(bar, bounds));
  const before = closed.filter(({ time }) => time < bounds.start);
  const after = closed.slice(before.length);
  // An older close would make the gap of a reopening look like a reaction.
  const isMeasurable = before.at(-1)?.time === bounds.start - minute && after[0]?.time === bounds.start;
  return {
    before: before.length,
    after: after.length,
    forming: bars.some(({ forming }) => forming),
    reaction: isMeasurable ? newsImpactMetrics(closed, publication) : undefined,
  };
}
