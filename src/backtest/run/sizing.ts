import type { BacktestConfig } from './types';

type Sizing = Pick<BacktestConfig, 'quantity' | 'maximum' | 'margin' | 'leverage' | 'scale' | 'pointValue'>;

/** The contracts of an entry: the smallest of all limits, 0 when one of them allows none. */
export function testQuantity(price: number, equity: number, config: Sizing, eventCap = Infinity): number {
  if (!(price > 0 && equity > 0)) return 0;
  const { quantity, maximum, margin, leverage, scale, pointValue } = config;
  const size = Math.min(
    maximum > 0 ? maximum : Infinity,
    scale && leverage > 0 ? Infinity : quantity,
    margin > 0 ? Math.floor(equity / margin) : Infinity,
    leverage > 0 ? Math.floor((equity * leverage) / (price * pointValue)) : Infinity,
    eventCap,
  );
  return Math.max(0, size);
}
