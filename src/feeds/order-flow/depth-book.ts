import type { DepthLevel, MarketDepth } from '../types';

/** The level type that empties the whole book. */
export const depthReset = 6;

const levelSides: Record<number, 'ask' | 'bid'> = { 1: 'ask', 2: 'bid' };
/** The side whose best quote a level type tells. */
export const bestSides: Readonly<Record<number, 'ask' | 'bid'>> = { 3: 'ask', 10: 'ask', 4: 'bid', 9: 'bid' };

/** A book without orders. */
export function emptyDepth(): MarketDepth {
  return { bid: new Map(), ask: new Map(), best: {} };
}

/** Applies one level to the book in place. False when the level made no sense and was left out. */
export function applyMarketDepth(
  depth: MarketDepth,
  level: DepthLevel | null | undefined,
  tickSize: number,
): boolean {
  if (!level) return false;
  if (level.type === depthReset) {
    depth.bid.clear();
    depth.ask.clear();
    depth.best = {};
    return true;
  }
  const side = levelSides[level.type];
  const bestSide = bestSides[level.type];
  const { price, currentVolume: size } = level;
  if (!(side || bestSide) || !Number.isFinite(price) || !(tickSize > 0)) return false;
  const tick = Math.round(price! / tickSize);
  if (!Number.isSafeInteger(tick)) return false;
  const held = Number.isFinite(size) && size! > 0;
  const best = (depth.best ??= {});
  if (bestSide) {
    if (held) best[bestSide] = { tick, size: size! };
    else if (best[bestSide]?.tick !== tick) delete best[bestSide];
    return true;
  }
  if (!Number.isFinite(size)) return false;
  if (held) depth[side].set(tick, size!);
  else depth[side].delete(tick);
  if (best[side]?.tick === tick) delete best[side];
  return true;
}
