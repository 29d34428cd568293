import { filteredPeriods, type HlFilters, tolerance, weekdayOf } from './periods';
import { clockMinute, type SessionExtremes } from './sessions';

/** One of the two extremes of a session. */
export type Side = 'high' | 'low';

/** When a session made its extremes, in minutes of the New York day. */
export interface DailyExtreme extends Record<Side, number> {
  date: string;
  weekday: number;
  changePercent: number;
}

/** The extremes of an hour or a minute. Each side counts all sessions first, then those of Monday to Friday. */
export interface DistributionBin extends Record<Side, number[]> {
  /** Its first minute of the New York day. */
  minute: number;
}

/** The width of the bins and the clock minutes that count, both included; a start after the end wraps midnight. */
export interface BinOptions {
  grain: 'hour' | 'minute';
  start?: number;
  end?: number;
}

/** The sessions whose change lies between two thresholds. */
export interface VariationBand {
  count: number;
  bins: DistributionBin[];
}

/** The changes in per cent at which the second to the fifth band begin. */
export const bandThresholds: readonly number[] = [0.5, 1, 1.5, 2];

/** The extremes of each session that the filters keep, whatever their period. */
export function hlTimeDistribution(sessions: readonly SessionExtremes[], filters: HlFilters): DailyExtreme[] {
  return filteredPeriods(sessions, { ...filters, period: 'day' }).map(
    ({ key, high, low, changePercent }) => ({
      date: key,
      weekday: weekdayOf(key),
      high: clockMinute(high),
      low: clockMinute(low),
      changePercent,
    }),
  );
}

/** Counts the extremes inside the window, in clock order from midnight. */
export function hlTimeDistributionBins(
  days: readonly DailyExtreme[],
  { grain, start = 0, end = 1439 }: BinOptions,
): DistributionBin[] {
  const step = grain === 'minute' ? 1 : 60;
  const isInWindow = (minute: number) =>
    start <= end ? minute >= start && minute <= end : minute >= start || minute <= end;
  const binStart = (minute: number) => minute - (minute % step);
  const bins = new Map<number, DistributionBin>();
  for (let minute = 0; minute < 1440; minute++) {
    const first = binStart(minute);
    if (isInWindow(minute) && !bins.has(first))
      bins.set(first, { minute: first, high: Array(6).fill(0), low: Array(6).fill(0) });
  }
  for (const day of days) {
    if (day.weekday < 1 || day.weekday > 5) continue;
    for (const side of ['high', 'low'] as const) {
      if (!isInWindow(day[side])) continue;
      const counts = bins.get(binStart(day[side]))![side];
      counts[0]++;
      counts[day.weekday]++;
    }
  }
  return [...bins.values()];
}

/** The bins of the rising and of the falling sessions, in five bands of their change each. Flat sessions are in none. */
export function hlTimeVariationBands(
  days: readonly DailyExtreme[],
  options: BinOptions,
): Record<'bull' | 'bear', VariationBand[]> {
  const bandOf = (change: number) => bandThresholds.filter(from => change >= from - tolerance).length;
  const bands = (sign: number) =>
    Array.from({ length: bandThresholds.length + 1 }, (_, band) => {
      const own = days.filter(({ changePercent }) => {
        const change = sign * changePercent;
        return change > 0 && bandOf(change) === band;
      });
      return { count: own.length, bins: hlTimeDistributionBins(own, options) };
    });
  return { bull: bands(1), bear: bands(-1) };
}
