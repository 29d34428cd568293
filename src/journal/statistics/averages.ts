import { barAtTime, firstBarFrom } from '../../market-time/candles/bars';
import { runningEma } from '../../market-time/indicators/averages';
import { runningMean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';
import type { TrendLineLevel } from '../readings/trend-lines';
import type { AverageSeries, PriceAge, TrendLineAge } from './types';

const periods = [10, 20, 35, 50, 100, 200];

/** The averages of the close that trends are followed by: for each period the simple one, then the exponential one. */
export function continuationAverages(bars: readonly Pick<Bar, 'c'>[]): AverageSeries[] {
  const series = (kind: AverageSeries['kind'], period: number): AverageSeries => {
    const next = kind === 'SMA' ? runningMean(period) : runningEma(period);
    return { kind, period, values: bars.map(({ c }) => next(c)) };
  };
  return periods.flatMap(period => [series('SMA', period), series('EMA', period)]);
}

/** How long the price has kept to one side of an average; nothing before the average has a value. */
export function priceAge(
  bars: readonly Bar[],
  { kind, period, values }: AverageSeries,
): PriceAge | undefined {
  const last = bars.length - 1;
  const price = values[last];
  if (price === undefined) return undefined;
  const sideAt = (index: number) => Math.sign(bars[index].c - values[index]!);
  const direction = sideAt(last);
  let first = last;
  if (direction)
    while (first > 0 && values[first - 1] !== undefined && sideAt(first - 1) === direction) first--;
  return {
    kind,
    period,
    price,
    direction,
    count: direction ? last - first + 1 : 0,
    since: bars[first].time,
    limited: direction !== 0 && values[first - 1] === undefined,
  };
}

/**
 * How many of the last closes kept above a line through lows, or below one through highs. The swing that ends the line
 * and the bar that confirmed it don't count.
 */
export function trendLineAge(bars: readonly Bar[], line: TrendLineLevel): TrendLineAge | undefined {
  const { direction: slope, field, second, priceAt, next } = line;
  if (!slope || !barAtTime(bars, second.time)) return undefined;
  const start = firstBarFrom(bars, second.time) + 2;
  const direction = field === 'l' ? 1 : -1;
  const holds = ({ c, time }: Bar) => (c - priceAt(time, next)) * direction >= 0;
  let first = bars.length;
  while (first > start && holds(bars[first - 1])) first--;
  return { direction, field, slope, count: bars.length - first, since: bars[first]?.time };
}
