/*
 * Chooses how a volatility request over a long history gets its data. Hourly rows with no candle
 * width go directly to the hourly statistics. Everything else passes through
 * `minuteVolatilityStats`, which is given a reader suited to the input: hourly rows, the yearly
 * archive or stored minutes.
 */
import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';
import { readStatisticsMinutes } from '../minutes/history-minutes';
import { localMinuteReader } from '../minutes/session-minutes';
import { readMinuteArchive } from '../minutes/yearly-archive';
import type { Selection } from '../selection/selection';
import type { StoredMinutes } from '../selection/stored-minutes';
import { minuteVolatilityStats } from './candle-volatility';
import { readVolatilityHours, volatilityStats } from './hourly-volatility';
import type { VolatilitySummary } from './ranges';

/** Periods of an hour and more need no minutes. */
export type VolatilityInput = StoredMinutes | { rows: readonly HourlyStatisticsRow[] };

/** The volatility of a long history. It belongs in a thread, which is ended from outside. */
export async function historyVolatility(
  input: VolatilityInput,
  selection: Selection,
  report: (reached: number) => void,
): Promise<VolatilitySummary> {
  if ('rows' in input && !selection.width) return volatilityStats(input.rows, selection);
  return minuteVolatilityStats(selection, visit => {
    // Rows arrive here when a width is set: a two-hour candle, for instance, is built from whole
    // hours, each handed over as a single candle.
    if ('rows' in input) return readVolatilityHours(input.rows, visit);
    if ('page' in input)
      return readMinuteArchive(selection.start, selection.end, visit, undefined, report, input.page);
    return readStatisticsMinutes(input, report, undefined, localMinuteReader(visit));
  });
}
