import type { MarketState } from '../../feeds/types';
import {
  type TradeBiasSelection,
  tradeBiasSelectionRestriction,
} from '../../journal/bias-table/trade-bias-table';
import type { Side } from '../../trading/sides';
import type { BiasFor, StrategyMark } from './types';

/** Tells the sides that have just become admissible. The first look at a market, or after a gap, only notes them. */
export function createStrategyBiasSignals() {
  const observations = new WeakMap<
    MarketState,
    { stamp: string; time: number; admissible: readonly Side[] }
  >();

  return (
    state: MarketState,
    selection: TradeBiasSelection,
    sides: readonly Side[],
    biasFor: BiasFor | undefined,
    now: number,
    { prime = false } = {},
  ): StrategyMark[] => {
    if (!sides.length || !Number.isFinite(now)) return [];
    const biases = Object.keys(selection).map(horizon => biasFor?.(horizon));
    const isKnown = biases.every(
      bias => bias?.closedStamp && Number.isFinite(bias.direction) && (bias.confirmedAt ?? Infinity) <= now,
    );
    if (!biases.length || !isKnown) {
      observations.delete(state);
      return [];
    }
    const stamp = JSON.stringify(biases.map(bias => bias!.closedStamp));
    const last = observations.get(state);
    const before = !prime && last && now >= last.time ? last : undefined;
    if (before?.stamp === stamp) return [];
    const admissible = sides.filter(
      side => !tradeBiasSelectionRestriction(selection, side, biasFor, { directional: true }),
    );
    observations.set(state, { stamp, time: now, admissible });
    if (!before) return [];
    const time = Math.max(...biases.map(bias => bias!.confirmedAt!)) - 1;
    return admissible
      .filter(side => !before.admissible.includes(side))
      .map(side => ({ side, time, observedAt: now }));
  };
}
