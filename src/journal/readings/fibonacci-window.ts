/*
 * Picks the run of closed bars that a Fibonacci reading may use, or returns a French sentence
 * saying why there is none. With a reading time set, a binary search finds where the ended bars
 * stop; otherwise the whole list counts. A walk over the newest stretch then drops forming,
 * partial and short bars, and the rest is checked for count, prices, order and contract. Callers
 * tell the two results apart by type, since a refusal is a string.
 */
import type { Bar } from '../../market-time/types';
import { barLength } from '../bar-succession';
import type { FibonacciOptions, FibonacciSettings } from './fibonacci-retracement';
import { hasSoundPrices, mixesContracts } from './observed-bar';

/** Why there is no reading, as the trader may read it. */
export type Refusal = string;

/** The bars that the reading may know, with their ends; an end may be unknown. */
export interface FibonacciWindow {
  bars: Bar[];
  ends: (number | undefined)[];
}

const unknownEnd = 'Fin de bougie non déterminée pour cette unité ; analyse causale indisponible.';
const wrongLength = 'Durée de bougie incohérente.';

/**
 * A finite end from the caller wins over the bar's own, and the interval is the last resort.
 */
function endOf(bar: Bar, index: number, { endFor, intervalMs = 0 }: FibonacciOptions): number | undefined {
  const end = endFor?.(bar, index);
  if (Number.isFinite(end)) return end;
  if (Number.isFinite(bar.endTime)) return bar.endTime;
  return intervalMs > 0 ? bar.time + intervalMs : undefined;
}

/** The place of the first bar that had not ended at a time. */
function firstUnknown(closed: readonly Bar[], asOf: number, options: FibonacciOptions): number | Refusal {
  // The search holds only if times and ends rise through the list. It validates just the bars it
  // probes, so the later walk checks again.
  let low = 0;
  let high = closed.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    const bar = closed[middle];
    if (!Number.isFinite(bar?.time)) return 'Horodatage de bougie invalide dans l’historique.';
    const end = endOf(bar, middle, options);
    if (end === undefined) return unknownEnd;
    if (end <= bar.time) return wrongLength;
    if (bar.time < asOf && end <= asOf) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The newest bars that had ended by the time of the reading, as many as the settings ask for. */
export function readFibonacciWindow(
  closed: readonly Bar[],
  options: FibonacciOptions,
  settings: FibonacciSettings,
): FibonacciWindow | Refusal {
  const { asOf, intervalMs = 0 } = options;
  const { lookback, pivotWidth, eventBars } = settings;
  const leastBars = 4 * pivotWidth + 1;
  const until = asOf === undefined ? closed.length : firstUnknown(closed, asOf, options);
  if (typeof until === 'string') return until;
  const bars: Bar[] = [];
  const ends: FibonacciWindow['ends'] = [];
  // Reads more than `lookback` bars because some may be skipped: with 500 known bars, a lookback
  // of 100, a pivot width of 2 and 10 event bars, it starts at 386.
  for (let index = Math.max(0, until - lookback - 2 * pivotWidth - eventBars); index < until; index++) {
    const bar = closed[index];
    if (!Number.isFinite(bar?.time)) return 'Horodatage de bougie invalide dans la fenêtre récente.';
    if (bar.forming || bar.partial) continue;
    const end = endOf(bar, index, options);
    if (end === undefined && asOf !== undefined) return unknownEnd;
    if (end !== undefined) {
      // Without a reading time this comparison is false, so no bar is dropped here.
      if (end > asOf!) continue;
      if (end <= bar.time) return wrongLength;
      if (barLength(bar.time, end, intervalMs) < intervalMs - 1) continue;
    }
    bars.push(bar);
    ends.push(end);
  }
  const window = { bars: bars.slice(-lookback), ends: ends.slice(-lookback) };
  if (window.bars.length < leastBars) return 'Pas assez de bougies clôturées à la date analysée.';
  // Equal times fail too; the first bar has no predecessor and passes.
  if (!window.bars.every((bar, at) => hasSoundPrices(bar) && !(bar.time <= window.bars[at - 1]?.time)))
    return 'OHLC ou chronologie incomplets dans la fenêtre analysée.';
  if (mixesContracts(window.bars))
    return 'Plusieurs échéances dans la fenêtre : le swing ne peut pas être comparé sans ajustement.';
  return window;
}
