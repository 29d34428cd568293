/*
 * Picks the closed bars for a unit key such as '1d', 'week', 'month' or 'cont-15' out of the
 * minute and day series of a market. Day-based units drop days that have not ended, while the
 * others aggregate whole minutes up to the start of the current one. The function made by the
 * factory keeps its results per key and drops them all together as soon as one of the inputs
 * differs.
 */
import { aggregatedIndicatorHistory } from '../../market-time/candles/aggregation';
import { firstBarFrom } from '../../market-time/candles/bars';
import { candleBounds, minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';

/** The minutes and days of a market. */
export type MarketSeries = ReadonlyMap<
  string,
  Pick<BarSeries, 'closed' | 'current' | 'sessionMinutes' | 'indicatorHistory'>
>;

/** The closed bars of a unit. */
export interface UnitWindows {
  closed: Bar[];
  /** The window that ends now lacks a minute. */
  incomplete: boolean;
}

const limit = 260;
const none: Bar[] = [];

/**
 * Takes the first list that has bars, in the order of the arguments, and does not compare lengths.
 * Without such a list it gives the shared empty array, which callers must not change.
 */
const longest = (...lists: (Bar[] | undefined)[]) => lists.find(list => list?.length) ?? none;

function minutesOf(series: MarketSeries): Bar[] {
  const minutes = series.get('1m');
  return longest(minutes?.indicatorHistory, minutes?.sessionMinutes, minutes?.closed);
}

const daysOf = (series: MarketSeries) =>
  longest(series.get('1d')?.indicatorHistory, series.get('1d')?.closed);

function ended(days: readonly Bar[], now: number): Bar[] {
  // With no ended day, findLastIndex gives -1 and the slice is empty.
  return days.slice(0, days.findLastIndex(day => candleBounds({ key: '1d' }, day).end <= now) + 1);
}

function windowsOf(key: string, series: MarketSeries, now: number): UnitWindows {
  const whole = (bars: Bar[]) => ({ closed: bars.slice(-limit), incomplete: false });
  if (key === '1d') return whole(ended(series.get('1d')?.closed ?? [], now));
  if (key === 'week' || key === 'month') {
    const frame = key === 'week' ? ({ week: true } as const) : ({ period: 'month' } as const);
    return whole(aggregatedIndicatorHistory(frame, undefined, { closed: ended(daysOf(series), now) }, now));
  }
  // 'cont-15' gives 15; the slice below then starts 261 × 15 = 3915 minutes before the current
  // minute, one window more than the 260 that are kept.
  const minutes = Number(key.slice('cont-'.length));
  const end = Math.floor(now / minute) * minute;
  const history = minutesOf(series);
  const forming = series.get('1m')?.current;
  // The bar still forming is removed by identity, since it may start before the current minute
  // when no newer bar has come.
  const sessionMinutes = history
    .slice(firstBarFrom(history, end - (limit + 1) * minutes * minute), firstBarFrom(history, end))
    .filter(bar => bar !== forming);
  const bars = aggregatedIndicatorHistory({ minutes }, { sessionMinutes }, undefined, now);
  // Without bars, endTime is undefined, so the unit counts as incomplete.
  return { ...whole(bars), incomplete: bars.at(-1)?.endTime !== end };
}

/** Builds each unit once a minute: the journal knows an analysis again by the very list of its bars. */
export function createUnitWindows(): (key: string, series: MarketSeries, now: number) => UnitWindows {
  const built = new Map<string, UnitWindows>();
  let madeOf: unknown[] = [];
  return (key, series, now) => {
    const lists = [minutesOf(series), daysOf(series)].flatMap(bars => [bars, bars.length, bars.at(-1)]);
    const inputs = [series, Math.floor(now / minute), series.get('1m')?.current?.time, ...lists];
    // Compares by identity: a replaced list, an added bar, a new last bar or the next minute each
    // empties the cache for every key.
    if (inputs.some((input, index) => input !== madeOf[index])) built.clear();
    madeOf = inputs;
    if (!built.has(key)) built.set(key, windowsOf(key, series, now));
    return built.get(key)!;
  };
}
