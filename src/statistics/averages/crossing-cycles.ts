import { runningEma } from '../../market-time/indicators/averages';
import { runningMean } from '../../market-time/indicators/means';
import { barEnd } from '../../market-time/time/clock';
import type { Bar, Frame } from '../../market-time/types';
import { type Durations, durationStats } from '../durations';
import { binOf, type Direction, type MovementUnit, priceMove, targetsOf } from '../movement';

/** The kinds of average whose crossings are counted. */
export type AverageKind = 'EMA' | 'SMA';

/** From a close across the average to the close back across it. */
export interface CrossingCycle {
  /** The largest move in the cycle's direction. */
  points: number;
  /** The close that began the cycle. */
  reference: number;
  minutes: number;
}

/** The finished cycles of both directions, and the direction of the one that is still open. */
export interface CrossingCycles {
  bull: CrossingCycle[];
  bear: CrossingCycle[];
  pending?: Direction;
}

/** The finished cycles of one direction. */
export interface CrossingSummary {
  total: number;
  /** Median move. */
  points?: number;
  /** Median duration. */
  minutes?: number;
  /** The cycles by their move. */
  bins: { count: number; durations?: Durations }[];
}

type CycleBar = Pick<Bar, 'time' | 'endTime' | 'h' | 'l' | 'c'>;

/** Finds the cycles in bars that come one by one, each with its average. */
export function averageCycleTracker(frame: Frame) {
  const cycles: CrossingCycles = { bull: [], bear: [] };
  let side: Direction | undefined;
  let open: { time: number; close: number; move: number } | undefined;
  return {
    add(bar: CycleBar, average: number | undefined): void {
      if (average === undefined || !Number.isFinite(average)) return;
      const { h, l, c } = bar;
      if (open) {
        const move = side === 'bull' ? priceMove(h, open.close) : priceMove(open.close, l);
        if (move > open.move) open.move = move;
      }
      if (c === average) return;
      const next = c > average ? 'bull' : 'bear';
      if (side && next !== side) {
        const time = barEnd(frame, bar);
        if (open)
          cycles[side].push({
            points: open.move,
            reference: open.close,
            minutes: (time - open.time) / 60_000,
          });
        open = { time, close: c, move: 0 };
        cycles.pending = next;
      }
      side = next;
    },
    result: () => cycles,
  };
}

/** Finds the cycles around an average that is computed from the same bars. */
export function createCrossingReader(frame: Frame, kind: AverageKind, length: number) {
  const average = kind === 'SMA' ? runningMean(length) : runningEma(length);
  const tracker = averageCycleTracker(frame);
  return {
    add: (bar: CycleBar) => tracker.add(bar, average(bar.c)),
    result: tracker.result,
  };
}

/** The figures of one direction's cycles. */
export function summarizeCrossings(cycles: readonly CrossingCycle[], unit: MovementUnit): CrossingSummary {
  const measured = cycles.flatMap(({ points, reference, minutes }) => {
    if (unit === 'points') return { move: points, minutes };
    return reference ? { move: (100 * points) / Math.abs(reference), minutes } : [];
  });
  const bins = Array.from({ length: targetsOf(unit).length + 1 }, (): number[] => []);
  for (const { move, minutes } of measured) bins[binOf(move, unit)].push(minutes);
  return {
    total: measured.length,
    points: durationStats(measured.map(({ move }) => move))?.median,
    minutes: durationStats(measured.map(({ minutes }) => minutes))?.median,
    bins: bins.map(minutes => ({ count: minutes.length, durations: durationStats(minutes) })),
  };
}
