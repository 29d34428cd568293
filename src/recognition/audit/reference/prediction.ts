/*
 * Fits a line to closes over real time and reads it at the horizon, answering undefined for
 * unusable input or a price that isn't positive.
 */
import { minute } from '../../../market-time/time/clock';
import type { TimedClose } from '../types';

/** The least-squares line through some closes, a horizon after the last. A pause between them counts as time. */
export function linearReferencePrediction(
  window: readonly TimedClose[],
  frameMinutes: number,
  horizonMinutes: number,
): number | undefined {
  const origin = window.at(-1)?.endTime;
  if (origin === undefined || !(frameMinutes > 0 && horizonMinutes > 0)) return undefined;
  if (!window.every(({ endTime, c }) => Number.isFinite(endTime + c) && endTime <= origin)) return undefined;
  // Time is counted in candles back from the last close: ends at 0, 15 and 45 minutes in a
  // 15-minute frame become -3, -2 and 0.
  const xs = window.map(({ endTime }) => (endTime - origin) / (frameMinutes * minute));
  const meanX = xs.reduce((sum, x) => sum + x, 0) / xs.length;
  const meanClose = window.reduce((sum, { c }) => sum + c, 0) / xs.length;
  const spread = xs.reduce((sum, x) => sum + (x - meanX) ** 2, 0);
  const together = xs.reduce((sum, x, index) => sum + (x - meanX) * (window[index].c - meanClose), 0);
  // A single close has no spread, so the line is flat.
  const predicted = meanClose + (spread ? together / spread : 0) * (horizonMinutes / frameMinutes - meanX);
  return Number.isFinite(predicted) && predicted > 0 ? predicted : undefined;
}
