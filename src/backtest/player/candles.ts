import { nextTask } from '../../shell/next-task';
import { testFrameDurations } from '../frames';
import { bucketReader } from '../tracker';
import type { HistoryBar, HistoryBars, TrackerBar } from '../types';

/** The candles of one unit over a history. Most are made when asked for: there can be millions. */
export interface Candles {
  readonly length: number;
  at(index: number): TrackerBar;
  /** The position in the history at which a candle begins. */
  firstRow(index: number): number;
  /** All of them, joined into a number that can be drawn. */
  readonly overview: TrackerBar[];
}

/** Candles of a windowed view. */
export const windowSize = 160;

const overviewSize = 900;
/** A candle of more rows than this is kept rather than made again. */
const cheapRows = 64;
const sliceMs = 8;

/** Adds a row, or a later candle, to a candle. */
export function extend(candle: TrackerBar, { h, l, c, v }: HistoryBar, end: number): void {
  if (h > candle.h) candle.h = h;
  if (l < candle.l) candle.l = l;
  candle.c = c;
  candle.end = end;
  if (Number.isFinite(v)) candle.v! += v!;
}

/** A candle that begins with a row and holds nothing yet. */
export const emptyCandle = (time: number, { o }: HistoryBar): TrackerBar => ({
  time,
  end: time,
  o,
  h: o,
  l: o,
  c: o,
  v: 0,
});

/** Visits positions in short slices, between which the page does its own work. */
async function inSlices(count: number, visit: (index: number) => void, signal?: AbortSignal): Promise<void> {
  for (let index = 0; index < count; ) {
    if (index) await nextTask();
    signal?.throwIfAborted();
    const until = performance.now() + sliceMs;
    do visit(index++);
    while (index < count && (index % 256 || performance.now() < until));
  }
}

/**
 * Groups a history into the candles of a unit. Those of a tick replay end with their last trade, and never reach over
 * a change of contract or a hole.
 */
export async function groupCandles(
  rows: HistoryBars,
  frame: string,
  mode: 'bars' | 'ticks',
  signal?: AbortSignal,
): Promise<Candles> {
  if (!testFrameDurations.has(frame)) throw new Error('Unité de replay inconnue.');
  const firsts: number[] = [];
  const kept = new Map<number, TrackerBar>();
  let bucketOf = bucketReader(frame);
  let open: { key: number; candle: TrackerBar } | undefined;
  let before: HistoryBar | undefined;
  const endOf = (row: HistoryBar, bucketEnd: number) => (mode === 'ticks' ? row.time + 1 : bucketEnd);

  function take(index: number): void {
    const row = rows.at(index)!;
    if (!Number.isFinite(row.time + row.c) || (before && row.time < before.time))
      throw new Error('Ticks non ordonnés ou invalides.');
    const restarts = mode === 'ticks' && (row.historyBreak || row.contractCode !== before?.contractCode);
    if (restarts) bucketOf = bucketReader(frame);
    const { key, start, end } = bucketOf(row.time, 0);
    if (!open || restarts || key !== open.key) {
      open = { key, candle: emptyCandle(start, row) };
      firsts.push(index);
    }
    extend(open.candle, row, endOf(row, end));
    if (index - firsts[firsts.length - 1] === cheapRows) kept.set(firsts.length - 1, open.candle);
    before = row;
  }
  await inSlices(rows.length, take, signal);

  function make(index: number): TrackerBar {
    const first = rows.at(firsts[index])!;
    const candle = emptyCandle(bucketOf(first.time, 0).start, first);
    for (let place = firsts[index]; place < (firsts[index + 1] ?? rows.length); place++) {
      const row = rows.at(place)!;
      extend(candle, row, endOf(row, bucketOf(row.time, 0).end));
    }
    return candle;
  }
  const at = (index: number) => kept.get(index) ?? make(index);

  const overview: TrackerBar[] = [];
  const joined = Math.ceil(firsts.length / overviewSize);
  function join(index: number): void {
    const candle = at(index);
    if (index % joined) extend(overview[overview.length - 1], candle, candle.end);
    else overview.push({ ...candle });
  }
  await inSlices(firsts.length, join, signal);
  return { length: firsts.length, at, firstRow: index => firsts[index], overview };
}

/** The candles in [from, to), as far as there are any. */
export function candlesBetween(candles: Candles, from: number, to: number): TrackerBar[] {
  const first = Math.max(0, from);
  return Array.from({ length: to - first }, (_, index) => candles.at(first + index));
}
