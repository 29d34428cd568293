import type { CandlePrices } from './types';

/** A shape has between so many candles. */
export const fewestCandles = 12;
/** More candles than this are never compared. */
export const mostCandles = 120;
/** The candles whose ranges give a shape its scale. */
export const scaleCandles = 14;
/** The minutes of the daily unit. */
export const dayMinutes = 1440;

/** The plain mean of the last 14 true ranges. The list's first candle counts its own range. */
export function shapeAtr(bars: readonly CandlePrices[]): number {
  const count = Math.min(scaleCandles, bars.length);
  let sum = 0;
  for (let at = bars.length - count; at < bars.length; at++) {
    const { h, l } = bars[at];
    const before = at ? bars[at - 1].c : l;
    sum += Math.max(h, before) - Math.min(l, before);
  }
  return sum / count;
}

/** The seconds by which the grid of a candle lies off UTC. Days follow New York and have none. */
export function gridPhase(start: number, minutes: number): number {
  return minutes === dayMinutes ? 0 : Math.floor(start / 1000) % (minutes * 60);
}

/** Whether the prices are numbers, with the body between low and high. */
export function isSoundCandle({ o, h, l, c }: CandlePrices): boolean {
  return Number.isFinite(o + h + l + c) && l <= Math.min(o, c) && h >= Math.max(o, c);
}
