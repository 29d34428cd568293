import { calendarDay, sessionClock } from '../../market-time/time/clock';
import type { UtcOffset } from './types';

const hour = 3600;
const fourWeeks = 28 * 24 * hour;

/** New York's offset at a UTC second, from the calendar's own clock. */
function readOffset(second: number): number {
  const time = second * 1000;
  const { date, minute } = sessionClock(time);
  return (Date.parse(date) + minute * 60_000 - Math.floor(time / 60_000) * 60_000) / 1000;
}

/** New York's offsets over a range of UTC seconds: the one at its start, then each change. */
export function nyOffsets(first: number, end: number): UtcOffset[] {
  // The clocks change at whole UTC hours, at least two months apart.
  let known = Math.floor(first / hour) * hour;
  let offset = readOffset(known);
  const offsets: UtcOffset[] = [[known, offset]];
  while (known < end) {
    const next = known + fourWeeks;
    const later = readOffset(next);
    if (later !== offset) {
      let before = known;
      let after = next;
      while (after - before > hour) {
        const middle = before + Math.floor((after - before) / hour / 2) * hour;
        if (readOffset(middle) === offset) before = middle;
        else after = middle;
      }
      if (after <= end) offsets.push([after, later]);
      offset = later;
    }
    known = next;
  }
  return offsets;
}

/** New York's offset at a UTC second, from the archive's table. */
export function nyOffset(time: number, offsets: readonly UtcOffset[]): number {
  let low = 0;
  let high = offsets.length - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (offsets[middle][0] <= time) low = middle;
    else high = middle - 1;
  }
  return offsets[low][1];
}

/** Minute of the New York day of a UTC second. */
export function nyMinute(time: number, offsets: readonly UtcOffset[]): number {
  const minute = Math.floor((time + nyOffset(time, offsets)) / 60) % 1440;
  return minute < 0 ? minute + 1440 : minute;
}

const lastMinute = 16 * 60 + 59;
const firstMinute = 18 * 60;

/** Whether nothing but the daily break or the weekend lies between two minutes. */
export function scheduledBreak(previous: number, next: number, offsets: readonly UtcOffset[]): boolean {
  return (
    next - previous <= (3 * calendarDay) / 1000 &&
    nyMinute(previous, offsets) === lastMinute &&
    nyMinute(next, offsets) === firstMinute
  );
}

/** The unexpected gaps up to each row. Early closes and holidays count as gaps. */
export function countGaps(time: Uint32Array, offsets: readonly UtcOffset[]): Uint32Array {
  const gaps = new Uint32Array(time.length);
  for (let row = 1; row < time.length; row++) {
    const missing =
      time[row] - time[row - 1] > 60 && !scheduledBreak(time[row - 1], time[row], offsets) ? 1 : 0;
    gaps[row] = gaps[row - 1] + missing;
  }
  return gaps;
}
