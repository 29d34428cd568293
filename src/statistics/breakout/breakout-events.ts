import { candleBounds, globexBounds } from '../../market-time/time/clock';
import type { Frame, Span } from '../../market-time/types';
import type { BreakoutBar } from '../../tables-alerts/detached/breakout-snapshot';
import { type Durations, type DurationTally, tally, tallyStats } from '../durations';
import { binOf, type Direction, type MovementUnit, priceMove, targetsOf } from '../movement';

/** What followed when the price broke the high or low of the bar before. */
export interface BreakoutEvent {
  /** For each target the minutes until the price reached it, if it did. */
  hits: (number | undefined)[];
  /** The largest move beyond the broken level. */
  continuation: number;
}

/** All breakouts of one direction. */
export interface BreakoutSummary {
  total: number;
  thresholds: { points: number; reached: number; durations?: Durations }[];
  /** Breakouts by their continuation. */
  bins: number[];
}

const minuteLength = 60_000;

/** When a finer bar ends. */
function sampleEnd({ key, unit, size = 0 }: Frame, { time, endTime }: BreakoutBar): number {
  if (endTime !== undefined) return endTime;
  return time + (key === 'tick' ? 0 : unit === 1 ? size * 1000 : minuteLength);
}

/**
 * Finds the breakouts of the previous bar's high or low in finer bars and follows each of them. Only those count whose
 * follow-up is complete and lies in one trading day.
 */
export function breakoutEvents(
  previousBars: readonly BreakoutBar[],
  samples: readonly BreakoutBar[],
  frame: Frame,
  horizonMinutes: number,
  direction: Direction,
  unit: MovementUnit,
): BreakoutEvent[] {
  const bull = direction === 'bull';
  const ticks = frame.key === 'tick';
  const targets = targetsOf(unit);
  const endOf = (sample: BreakoutBar) => sampleEnd(frame, sample);
  const knownUntil = samples.length ? endOf(samples.at(-1)!) : -Infinity;
  const beyond = ({ h, l }: BreakoutBar, level: number) => (bull ? priceMove(h, level) : priceMove(level, l));
  let day: Span = { start: 0, end: 0 };

  function follow(trigger: number, level: number): BreakoutEvent | undefined {
    const { time } = samples[trigger];
    const start = endOf(samples[trigger]);
    const deadline = start + horizonMinutes * minuteLength;
    if (time < day.start || time >= day.end) day = globexBounds(time);
    if (deadline > day.end || deadline > knownUntil) return undefined;
    const event: BreakoutEvent = { hits: targets.map(() => undefined), continuation: 0 };
    let reached = 0;
    let coveredUntil = start;
    let index = trigger + 1;
    for (; index < samples.length; index++) {
      const sample = samples[index];
      const end = endOf(sample);
      if (end > deadline || (!ticks && sample.time !== coveredUntil)) break;
      coveredUntil = end;
      const distance = beyond(sample, level);
      const move = unit === 'percent' ? (100 * distance) / Math.abs(level) : distance;
      if (move > event.continuation) event.continuation = move;
      while (targets[reached] <= move) event.hits[reached++] = (end - start) / minuteLength;
    }
    return index > trigger + 1 && (ticks || coveredUntil === deadline) ? event : undefined;
  }

  const events: BreakoutEvent[] = [];
  let cursor = 0;
  for (let index = 1; index < previousBars.length; index++) {
    const bar = previousBars[index];
    const { start, end } = candleBounds(frame, bar);
    const isBefore = (sample: BreakoutBar) =>
      ticks ? sample !== bar && endOf(sample) <= start : sample.time < start;
    const isInside = (sample: BreakoutBar) => (ticks ? sample === bar : sample.time < end);
    while (cursor < samples.length && isBefore(samples[cursor])) cursor++;
    const level = previousBars[index - 1][bull ? 'h' : 'l'];
    if (!Number.isFinite(level) || (unit === 'percent' && level === 0)) continue;
    let trigger = cursor;
    while (trigger < samples.length && isInside(samples[trigger]) && beyond(samples[trigger], level) <= 0)
      trigger++;
    if (trigger === samples.length || !isInside(samples[trigger])) continue;
    const event = follow(trigger, level);
    if (event) events.push(event);
  }
  return events;
}

/** Adds up breakouts as they are found, without keeping them. */
export function createBreakoutTally(unit: MovementUnit) {
  const thresholds = targetsOf(unit).map(points => ({ points, delays: new Map() as DurationTally }));
  const bins = [...thresholds.map(() => 0), 0];
  let total = 0;
  return {
    add({ hits, continuation }: BreakoutEvent): void {
      total++;
      bins[binOf(continuation, unit)]++;
      hits.forEach((delay, index) => {
        if (delay !== undefined) tally(thresholds[index].delays, delay);
      });
    },
    summary: (): BreakoutSummary => ({
      total,
      bins,
      thresholds: thresholds.map(({ points, delays }) => ({
        points,
        reached: [...delays.values()].reduce((sum, count) => sum + count, 0),
        durations: tallyStats(delays),
      })),
    }),
  };
}

/** The summary of a list of breakouts. */
export function summarizeBreakouts(events: readonly BreakoutEvent[], unit: MovementUnit): BreakoutSummary {
  const found = createBreakoutTally(unit);
  for (const event of events) found.add(event);
  return found.summary();
}
