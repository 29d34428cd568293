/*
 * Measures high-low ranges straight from hourly rows, without going through minutes.
 * `volatilityStats` keeps the rows within the dates, sorts them, and passes them to one of two
 * paths: trailing windows when the duration names a horizon, fixed periods otherwise. Both merge
 * hours into sessions, then sessions into longer ranges, and feed one shared tally. Merging takes
 * the open from the earlier part and the close from the later, so both paths rely on the sorted
 * rows. `readVolatilityHours` instead replays the hours for a candle builder.
 */
import { type HourlyStatisticsRow, orderOfHour } from '../../market-time/minute-file/globex-hours';
import type { SessionMinuteVisitor } from '../minutes/session-minutes';
import { calendarParts, type Horizon, trailingWindows, withinDates } from '../selection/calendar';
import { groups, horizons } from '../selection/choices';
import {
  type Bucket,
  bucketOf,
  dateMatches,
  passes,
  periodKey,
  type Selection,
  spanLabel,
} from '../selection/selection';
import { combinedBar, createRangeTally, type Range, type RangeTally, type VolatilitySummary } from './ranges';

type Rows = readonly HourlyStatisticsRow[];

/** The hours of a row that a filter lets through, in session order. */
function hoursOf(
  [, ...values]: HourlyStatisticsRow,
  filter?: ReadonlySet<number>,
): (Range & { hour: number })[] {
  const hours = [];
  // After the date, a row is flat groups of five: hour, open, high, low, close. An incomplete last
  // group is dropped: with 7 values, the group at 0 is read and the one at 5 is not.
  for (let at = 0; at + 4 < values.length; at += 5) {
    const hour = values[at];
    if (passes(filter, hour))
      hours.push({
        hour,
        open: values[at + 1],
        high: values[at + 2],
        low: values[at + 3],
        close: values[at + 4],
      });
  }
  return hours;
}

/** Hands over every hour as one candle at its first minute. */
export function readVolatilityHours(rows: Rows, visit: SessionMinuteVisitor): void {
  for (const row of rows)
    for (const { hour, open, high, low, close } of hoursOf(row)) {
      const minute = orderOfHour(hour) * 60;
      visit(row[0], minute, open, high, low, close, minute * 60_000);
    }
}

/**
 * Undefined parts are skipped, and the result is undefined when nothing is left. Parts must come
 * in time order.
 */
const joined = (ranges: readonly (Range | undefined)[]) =>
  ranges.reduce((whole, part) => (part ? combinedBar(whole, part) : whole), undefined);

function tallyFixedPeriods(rows: Rows, { group, filters }: Selection, tally: RangeTally): void {
  const periods = new Map<string, { bucket: Bucket; range: Range; first: string; last: string }>();
  for (const row of rows) {
    const [date] = row;
    const parts = calendarParts(date);
    if (!dateMatches(parts, filters)) continue;
    const hours = hoursOf(row, filters.hour);
    if (group === 'hour') {
      for (const one of hours)
        tally.add(one.hour, one, date, date, () => `${date} · ${groups.hour.display(one.hour)}`);
      continue;
    }
    const day = joined(hours);
    // The hour filter can leave a session without prices; it then adds nothing to its period.
    if (!day) continue;
    const key = periodKey(group, date, parts);
    const known = periods.get(key);
    const range = combinedBar(known?.range, day);
    periods.set(key, { bucket: bucketOf(group, parts), range, first: known?.first ?? date, last: date });
  }
  // A period's range is complete only after the last row, so tallying waits until here.
  for (const { bucket, range, first, last } of periods.values())
    tally.add(bucket, range, first, last, () => first);
}

/** The calendar chooses a window by its last session; the hours are filtered in all of them. */
function tallyWindows(rows: Rows, horizon: Horizon, { group, filters }: Selection, tally: RangeTally): void {
  const dates = rows.map(([date]) => date);
  const days = rows.map(row => joined(hoursOf(row, filters.hour)));
  for (const [first, last] of trailingWindows(dates, horizon)) {
    const parts = calendarParts(dates[last]);
    // A window whose first or last session has no hours left is dropped, as its dates would
    // overstate what it covers. A gap inside is tolerated: `joined` skips it.
    if (!days[first] || !days[last] || !dateMatches(parts, filters)) continue;
    const range = joined(days.slice(first, last + 1))!;
    tally.add(bucketOf(group, parts), range, dates[first], dates[last], () =>
      spanLabel(dates[first], dates[last]),
    );
  }
}

/** The ranges of hours, sessions, weeks, months or trailing windows, from hourly rows in any order. */
export function volatilityStats(rows: Rows, selection: Selection): VolatilitySummary {
  // `filter` returns a new array, so the sort leaves the caller's rows in their order.
  const chosen = rows
    .filter(([date]) => withinDates(date, selection.start, selection.end))
    .sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0));
  const tally = createRangeTally();
  const horizon = horizons.get(selection.duration);
  if (horizon) tallyWindows(chosen, horizon, selection, tally);
  else tallyFixedPeriods(chosen, selection, tally);
  return tally.summary();
}
