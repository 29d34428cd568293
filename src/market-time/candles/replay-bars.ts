import type { Bar } from '../types';
import { foldPrices } from './bars';

/**
 * Adds a bar to the candles of a longer unit: into the last candle when it has the bar's bucket, else as a new one.
 * Bars come in rising time; the candles are changed in place.
 */
export function appendReplayBar(candles: Bar[], bar: Bar, bucketTime: (time: number) => number): void {
  const time = bucketTime(bar.time);
  const last = candles.at(-1);
  if (last?.time !== time) {
    candles.push({ ...bar, time, hTime: bar.hTime ?? bar.time, lTime: bar.lTime ?? bar.time });
    return;
  }
  const higher = bar.h > last.h;
  const lower = bar.l < last.l;
  foldPrices(last, bar);
  if (higher) last.hTime ??= bar.time;
  if (lower) last.lTime ??= bar.time;
  last.v = (last.v ?? 0) + (bar.v ?? 0);
}
