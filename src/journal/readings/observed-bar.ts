import type { Bar } from '../../market-time/types';

/** Whether all prices of a bar are known and its open and close lie within its range. */
export function hasSoundPrices({ time, o, h, l, c }: Bar): boolean {
  // A sum is finite only when every part of it is.
  return Number.isFinite(time + o + h + l + c) && h >= o && h >= c && l <= o && l <= c;
}

/** Whether a bar knows of no trade and no extreme after a time. */
export function isKnownBy({ firstTrade, lastTrade, lastTime, hTime, lTime }: Bar, time: number): boolean {
  return !(firstTrade! > time || lastTrade! > time || lastTime! > time || hTime! > time || lTime! > time);
}

/** Whether the bars of a list name more than one contract. */
export function mixesContracts(bars: readonly Bar[]): boolean {
  let known: string | undefined;
  for (const { contractCode } of bars) {
    if (!contractCode) continue;
    if (known && contractCode !== known) return true;
    known = contractCode;
  }
  return false;
}
