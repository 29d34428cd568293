import type { Side } from '../../trading/sides';
import type { BracketLevel } from '../../trading/targets/types';
import type { BracketOrder } from './types';

/** An idea's order in the terms of the brokers: its exits as distances in ticks. */
export function bracketTerms({ side, entry, stop, target, type, quantity }: BracketOrder, tickSize: number) {
  const [targetTicks, stopTicks] = [target, stop].map(price =>
    Math.round(Math.abs(price - entry) / tickSize),
  );
  const levels: BracketLevel[] = [
    { tag: 'TP1', value: targetTicks, unit: 'ticks' },
    { tag: 'SL1', value: stopTicks, unit: 'ticks' },
  ];
  const orderSide: Side = side > 0 ? 'buy' : 'sell';
  const order = { side: orderSide, type, quantity, limit: type === 'limit' ? entry : undefined };
  return { order, levels, targetTicks, stopTicks };
}
