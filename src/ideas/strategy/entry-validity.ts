import { tradeBiasSelectionRestriction } from '../../journal/bias-table/trade-bias-table';
import type { Side } from '../../trading/sides';
import type { StrategyScope } from '../accounts/types';
import type { ChartStrategy } from './definition';
import type { BiasFor, ReadBias } from './types';

/** A signal carries the server's time, of which ours is only an estimate. */
const clockTolerance = 1000;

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
