import { emptyDepth } from '../order-flow/depth-book';
import type { MarketDepth } from '../types';

interface DepthRow {
  price: number;
  size: number;
}

/** The order book as the IBKR relay reports it, the best prices first. */
export interface RelayDepthSnapshot {
  bid?: (DepthRow | null)[];
  ask?: (DepthRow | null)[];
  observedAt?: number;
  error?: string;
}

/** The book by tick index, with the time at which the relay saw it. */
export interface RelayBook {
  depth: MarketDepth;
  observedAt?: number;
}

const levels = 20;
const clockLead = 5000;

/** Turns a relay's book into the ladder's; one that can't be dated or measured is empty. */
export function ibkrChartBook(
  { bid, ask, observedAt }: RelayDepthSnapshot,
  tickSize: number,
  now = Date.now(),
): RelayBook {
  const depth = emptyDepth();
  if (!(tickSize > 0) || !(observedAt! > 0) || !(observedAt! <= now + clockLead)) return { depth };
  for (const [side, rows] of [['bid', bid] as const, ['ask', ask] as const]) {
    if (!Array.isArray(rows)) continue;
    const sizes = depth[side];
    for (const row of rows.slice(0, levels)) {
      const { price = 0, size = 0 } = row ?? {};
      const tick = Math.round(price / tickSize);
      if (price > 0 && size > 0 && Number.isFinite(size) && Number.isSafeInteger(tick) && tick > 0)
        sizes.set(tick, (sizes.get(tick) ?? 0) + size);
    }
    if (!sizes.size) continue;
    const best = side === 'bid' ? Math.max(...sizes.keys()) : Math.min(...sizes.keys());
    depth.best![side] = { tick: best, size: sizes.get(best)! };
  }
  return { depth, observedAt };
}
