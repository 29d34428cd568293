import { intradayCandles } from '../minutes/intraday-candles';
import type { SessionMinuteVisitor } from '../minutes/session-minutes';
import { type CalendarParts, calendarParts, withinDates } from '../selection/calendar';
import { bucketOf, candleLabel, dateMatches, type Selection, slotMatches } from '../selection/selection';
import { createRangeTally, type VolatilitySummary } from './ranges';

/** The ranges of the candles of the chosen width, built from the minutes or seconds that `read` hands over. */
export async function minuteVolatilityStats(
  { width = 1, group, filters, start, end }: Selection,
  read: (visit: SessionMinuteVisitor) => unknown,
): Promise<VolatilitySummary> {
  const tally = createRangeTally();
  // A date's candles are all handed over before the next date is asked about.
  let parts: CalendarParts;
  function accepts(date: string): boolean {
    parts = calendarParts(date);
    return withinDates(date, start, end) && dateMatches(parts, filters);
  }
  const candles = intradayCandles(width, accepts, (date, slot, open, high, low, close) => {
    if (slotMatches(slot, filters))
      tally.add(bucketOf(group, parts, slot), { open, high, low, close }, date, date, () =>
        candleLabel(date, slot, width),
      );
  });
  await read(candles.add);
  candles.finish();
  return tally.summary();
}
