/*
 * Follows the day's range minute by minute and reports recent touches of its retracement levels,
 * with what the closes then decided. It needs a current session and an unbroken series of minutes
 * since the day's open, and gives nothing otherwise. The levels for a minute come from the minutes
 * before it, so a bar can't move the level that it touches. Older touches are still walked
 * through, because they hold back repeats.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import { calendarDay, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { isClosedFact, isOneContract } from './minutes';
import type { DetectorOptions, NqStudyPattern } from './types';

const ratios = [
  [0.382, '38,2%'],
  [0.5, '50%'],
  [0.55, '55%'],
  [0.618, '61,8%'],
  [0.65, '65%'],
  [0.786, '78,6%'],
] as const;
/**
 * In price units: both the half-width of the touch zone and the distance at which a close decides.
 */
const band = 0.5;
const anchorMinutes = 30;
const leastRangeAtrs = 4;
const reactionMinutes = 5;
const coolDown = 15 * minute;

/** Every minute from the open on, or nothing: a hole may hide the day's high or low. */
function wholeDay(bars: readonly Bar[], open: number, end: number): Bar[] | undefined {
  const byTime = new Map<number, Bar>();
  for (const bar of bars.slice(firstBarFrom(bars, open), firstBarFrom(bars, end)))
    if (isClosedFact(bar, minute)) byTime.set(bar.time, bar);
  const day = [...byTime.values()];
  // Distinct minute starts are counted: two hours after the open, exactly 120 must be there.
  return day.length === (end - open) / minute && isOneContract(day) ? day : undefined;
}

/**
 * The touching minute counts as the first of five, and the first decisive close wins. With level
 * 100 and side 1, a close of 100.5 rejects, 99.5 breaks and 99.75 leaves it open.
 */
function reaction(minutes: readonly Bar[], level: number, side: number) {
  for (const { c, time } of minutes) {
    const clearance = (c - level) * side;
    if (clearance >= band) return { state: 'rejected', signalTime: time + minute } as const;
    if (clearance <= -band) return { state: 'broken' } as const;
  }
  return { state: minutes.length === reactionMinutes ? 'unconfirmed' : 'testing' } as const;
}

/** The recent touches of the day's retracement levels, newest first. */
export function readNqStudyFibonacci(
  bars: readonly Bar[],
  { now, atr5mAt, sessionAt, dayAt }: DetectorOptions,
): NqStudyPattern[] {
  const session = sessionAt(now);
  if (!session) return [];
  const open = dayAt(now);
  const end = Math.floor(now / minute) * minute;
  const day = end - open > anchorMinutes * minute && end - open <= calendarDay && wholeDay(bars, open, end);
  if (!day) return [];
  const events: NqStudyPattern[] = [];
  const touched = new Map<number, number>();
  let { h: high, l: low } = day[0];
  for (let index = 1; index < day.length; index++) {
    const previous = day[index - 1];
    high = Math.max(high, previous.h);
    low = Math.min(low, previous.l);
    const { time, h, l } = day[index];
    const range = high - low;
    const side = Math.sign(previous.c - day[0].o);
    if (index < anchorMinutes || time < session.start || !side) continue;
    const atrPts = atr5mAt(time);
    if (!atrPts || range < leastRangeAtrs * atrPts) continue;
    for (const [ratio, variant] of ratios) {
      // With a high of 200 and a low of 100, the 0.382 level is 161.8 in a rising day and 138.2 in
      // a falling one.
      const level = side > 0 ? high - ratio * range : low + ratio * range;
      // The previous close must be clear of the zone on the trend's side, and this minute must
      // reach into it.
      if ((previous.c - level) * side <= band || l > level + band || h < level - band) continue;
      if (time - (touched.get(ratio * side) ?? -Infinity) < coolDown) continue;
      // Set before the age check, so that a touch too old to report still silences a repeat. The
      // signed ratio keeps both directions apart.
      touched.set(ratio * side, time);
      if (now - time >= coolDown) continue;
      const answer = reaction(day.slice(index, index + reactionMinutes), level, side);
      events.push({ setup: 'Fibonacci', variant, side, level, triggerTime: time, atrPts, ...answer });
    }
  }
  return events.sort((a, b) => b.triggerTime - a.triggerTime);
}
