import { tradeBiasSelectionRestriction } from '../../journal/bias-table/trade-bias-table';
import { directionOf, type Side } from '../../trading/sides';
import type { StrategyScope } from '../accounts/types';
import type { ChartStrategy } from './definition';
import type { BiasFor, ReadBias, StrategyMark } from './types';

/** A signal carries the server's time, of which ours is only an estimate. */
const clockTolerance = 1000;

/** How long before the arming the candle of an exit may have ended: its history comes seconds later. */
const exitGrace = 60_000;

/** How long a live market may go unwatched before what it did meanwhile is too old to enter on. */
const longestAbsence = 30_000;

/** An entry as it was decided. */
export interface DecidedEntry {
  side: Side;
  time: number;
  /** The scope's clock then. */
  clock: number;
  biasFor: BiasFor;
  /** The observation that found it is still running. */
  immediate: boolean;
}

/**
 * Whether a live signal is of a candle that had closed before the arming, and that a history has only now brought. An
 * open position must not wait for the next signal because of it.
 */
export const predates = ({ time }: StrategyMark, armed: StrategyScope, mayClose: boolean): boolean =>
  armed.state.replayTime === undefined && time + (mayClose ? exitGrace : clockTolerance) < armed.now;

/** Whether a live signal came long ago, while the page slept or loaded its history. A break of the market is no absence. */
export const isLate = ({ time, observedAt }: StrategyMark, lookedAt: number, scope: StrategyScope): boolean =>
  scope.state.replayTime === undefined && observedAt - Math.max(time, lookedAt) > longestAbsence;

/** Whether a close may still leave: some brokers flatten whatever is held, also a position on the signal's side. */
export const closeApplies = (side: Side, scope: StrategyScope): boolean =>
  (scope.position() ?? 0) * directionOf(side) <= 0;

/** What the table of biases has against an entry, in French. */
export function biasObjection(
  strategy: ChartStrategy,
  side: Side,
  biasFor: BiasFor | undefined,
): string | undefined {
  const { biasSelection, biasEntryEnabled: directional } = strategy;
  return tradeBiasSelectionRestriction(biasSelection, side, biasFor, { directional })?.message;
}

/** Whether an entry may still leave: the account is known to be flat, and the bias allows it as it is now. */
export function entryApplies(
  strategy: ChartStrategy,
  { side, time, clock, biasFor, immediate }: DecidedEntry,
  scope: StrategyScope,
  readBias: ReadBias,
): boolean {
  if (scope.position() !== 0) return false;
  if (!Object.keys(strategy.biasSelection).length) return true;
  const { state, now } = scope;
  // A replay sets its clock only after it has run the bars.
  const isTimely =
    state.replayTime === undefined
      ? now + clockTolerance >= time
      : now >= time || (immediate && now === clock);
  return isTimely && !biasObjection(strategy, side, now > time ? readBias(state, now) : biasFor);
}
