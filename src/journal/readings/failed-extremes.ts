import { chartStructurePivots } from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import { reachOf, usualTick } from '../measures';
import { hasSoundPrices } from './observed-bar';

/** A swing that failed to exceed the one before it, though that one had extended the move. */
export interface FailedExtremeSignal {
  key: 'failure-high' | 'failure-low';
  field: 'h' | 'l';
  /** -1 for a failed high, 1 for a failed low. */
  direction: 1 | -1;
  vote: number;
  /** A close has passed the price between the two swings. */
  confirmed: boolean;
  /** Bars since the failed swing. */
  age: number;
  time: number;
  observedAt: number;
  previous: number;
  price: number;
  confirmation: number;
  invalidation: number;
  tick: number;
  bar: Bar;
}

export interface FailedExtremeOptions {
  tickSize?: number;
  maxAgeBars?: number;
  /** Bars that end later are not read. */
  asOf?: number;
  frameMs?: number;
}

const historyLength = 80;
const leastBars = 9;
const pivotWidth = 2;

/** The failed swing high and the failed swing low of the newest closed bars, the latest first. */
export function failedSwingExtremes(
  bars: readonly Bar[],
  { tickSize = usualTick, maxAgeBars = 8, asOf, frameMs = 0 }: FailedExtremeOptions = {},
): FailedExtremeSignal[] {
  const isKnown = ({ time, endTime }: Bar) => !((endTime ?? time + frameMs) > asOf!);
  const recent = (Number.isFinite(asOf) ? bars.filter(isKnown) : bars).slice(-historyLength);
  if (recent.length < leastBars) return [];
  const isSound = (bar: Bar, index: number) =>
    hasSoundPrices(bar) && !bar.partial && !bar.incomplete && !(bar.time <= recent[index - 1]?.time);
  if (!recent.every(isSound)) return [];

  const tick = tickSize > 0 && tickSize < Infinity ? tickSize : 1e-8;
  const reach = reachOf(tick);
  const pivots = chartStructurePivots(recent, pivotWidth, pivotWidth);
  const last = recent[recent.length - 1];
  return (['h', 'l'] as const)
    .flatMap((field): FailedExtremeSignal[] => {
      const direction = field === 'h' ? -1 : 1;
      // Prices times this side: both fields read like highs.
      const side = -direction;
      const [before, previous, failed] = pivots.filter(pivot => pivot.field === field).slice(-3);
      const age = recent.length - 1 - failed?.index;
      if (!failed || age > maxAgeBars) return [];
      if ((previous.price - before.price) * side < reach || (failed.price - previous.price) * side > 0)
        return [];
      const between = recent.slice(previous.index + 1, failed.index);
      if (!between.length) return [];
      const confirmation =
        field === 'h' ? Math.min(...between.map(({ l }) => l)) : Math.max(...between.map(({ h }) => h));
      if ((previous.price - confirmation) * side < 2 * reach) return [];
      const isExceeded = (bar: Bar) => (bar[field] - previous.price) * side >= reach;
      if (recent.slice(failed.index + 1).some(isExceeded)) return [];
      const confirmed = (confirmation - last.c) * side >= reach;
      return [
        {
          key: field === 'h' ? 'failure-high' : 'failure-low',
          field,
          direction,
          vote: direction * (confirmed ? 1 : 0.5),
          confirmed,
          age,
          time: failed.bar.time,
          observedAt: last.endTime ?? last.time,
          previous: previous.price,
          price: failed.price,
          confirmation,
          invalidation: previous.price,
          tick,
          bar: failed.bar,
        },
      ];
    })
    .sort((a, b) => b.time - a.time);
}

/** The signals that a price has not passed by a full tick. */
export function activeFailedExtremes(
  signals: readonly FailedExtremeSignal[] = [],
  reference?: number,
): readonly FailedExtremeSignal[] {
  if (!signals.length || !Number.isFinite(reference)) return signals;
  return signals.filter(
    ({ invalidation, direction, tick }) => (invalidation - reference!) * direction < reachOf(tick),
  );
}

/** The structure vote as the failed swings amend it. */
export function structureFailureVote(
  base: number | undefined,
  signals: readonly FailedExtremeSignal[],
  reference?: number,
): number | undefined {
  const active = activeFailedExtremes(signals, reference);
  if (!active.length) return base;
  const vote = active.reduce((sum, signal) => sum + signal.vote, 0) / active.length;
  if (!vote) return 0;
  if (!base || !Number.isFinite(base)) return vote;
  if (Math.sign(base) === Math.sign(vote)) return base;
  return active.some(({ confirmed }) => confirmed) ? vote : base / 2;
}
