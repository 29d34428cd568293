import type { Bar } from '../market-time/types';

/** The tick of an instrument that does not tell its own. */
export const usualTick = 0.25;

/** What a distance must reach to count as a tick: one that is short of it by rounding only counts, too. */
export const reachOf = (tickSize: number): number => tickSize * (1 - 1e-7);

/** The sign of a value; 0 within the dead band. */
export function compare(value: number, band = 0): number {
  return Math.abs(value) <= band ? 0 : Math.sign(value);
}

/** 1 where the RSI is overbought, -1 where it is oversold; nothing without an RSI. */
export function rsiZone(value: number | null | undefined): number | undefined {
  if (!Number.isFinite(value)) return undefined;
  return value! >= 70 ? 1 : value! <= 30 ? -1 : 0;
}

/** Highest less lowest price of a bar. */
export const rangeOf = (bar: Pick<Bar, 'h' | 'l'>): number => bar.h - bar.l;

/** The mean of a measure over some bars; nothing when one of them lacks it. */
export function average(bars: readonly Bar[], measure: (bar: Bar) => number | undefined): number | undefined {
  let sum = 0;
  for (const bar of bars) sum += measure(bar) ?? Number.NaN;
  return bars.length && Number.isFinite(sum) ? sum / bars.length : undefined;
}
