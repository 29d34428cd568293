import { firstBarFrom } from '../../../market-time/candles/bars';
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import type { PointValue } from '../../../trading/simulated/types';
import type { Excursions } from '../types';
import type { PlacedBars } from './types';

/** A trade whose two ends are known. */
export interface HeldTrade {
  entry: { time: number; price: number };
  exit: { time: number; price: number };
  direction: number;
  quantity: number;
}

/**
 * The extremes between a trade's fills; nothing without bars. The bars of the fills themselves are left out: whether
 * their wicks came before or after is unknown.
 */
export function replayTradeExcursion(
  bars: PlacedBars | undefined,
  { entry, exit, direction, quantity }: HeldTrade,
  contract: PointValue | undefined,
): Excursions | undefined {
  if (!bars?.length) return undefined;
  let [high, low] = [Math.max(entry.price, exit.price), Math.min(entry.price, exit.price)];
  for (let index = firstBarFrom(bars, entry.time + 1); index < bars.length; index++) {
    const { time, h, l } = bars.at(index)!;
    if (time >= exit.time) break;
    if (h > high) high = h;
    if (l < low) low = l;
  }
  const [mae, mfe] =
    direction > 0 ? [low - entry.price, high - entry.price] : [entry.price - high, entry.price - low];
  const factor = dollarsPerPoint(contract);
  return factor
    ? { mae, mfe, maeUsd: mae * factor * quantity, mfeUsd: mfe * factor * quantity }
    : { mae, mfe };
}
