/*
 * Slides a window of the pattern's length over each candle of a frame, keeps the closest windows
 * in a bounded pool, and turns the best of them into analogs with statistics. The scan runs in
 * batches, so that a caller can show progress, let other work run and cancel in between. The
 * analogs are chosen only after the whole scan, because a closer window may still come at its end.
 */
import type { ImportedNqArchive } from '../archive/types';
import { chooseAnalogs } from './analogs';
import { distanceFrom } from './distance';
import type { RecognitionFrame } from './frame';
import { heapKeep, type PooledWindow, poolBound } from './pool';
import { checkQuery } from './query';
import { shapeAtr } from './shape';
import { summarizeRecognition } from './summary';
import { recognitionReferenceTrend } from './trend';
import type { RecognitionQuery, RecognitionResult } from './types';
import { windowsOf } from './windows';

/** How a search reports and gives way. */
export interface SearchControl {
  progress?(fraction: number): void;
  pause?(): Promise<void> | void;
  /** Asked after each pause. */
  cancelled?(): boolean;
}

const poolSize = 8000;
const windowsBetweenPauses = 8192;
/**
 * A multiple of the batch size, so every eighth batch reports; the check on the remainder relies
 * on that.
 */
const windowsBetweenReports = 65_536;

/** Finds the past shapes closest to the pattern and counts what followed them. All of it ended before the pattern began. */
export async function recognizeHistory(
  data: ImportedNqArchive,
  frame: RecognitionFrame,
  query: RecognitionQuery,
  { progress, pause, cancelled }: SearchControl = {},
): Promise<RecognitionResult> {
  const { minutes, count } = frame;
  // This must come first: the steps below read the pattern's first and last candles. The frame's
  // unit counts here, not the query's.
  checkQuery(query, minutes);
  const { pattern, horizon, partialMinutes, asOf, trendReference } = query;
  const windows = windowsOf(frame, query);
  const distance = distanceFrom(pattern, frame);
  const pool: PooledWindow[] = [];
  let scanned = 0;

  function compare(from: number, end: number): void {
    for (let candle = from; candle < end; candle++) {
      const cut = windows.cutOf(candle);
      if (cut < 0 || !windows.isEligible(candle, cut)) continue;
      // Counted before the scale is tested, so a window without any range is scanned but never
      // compared.
      scanned++;
      const last = windows.lastOf(candle, cut);
      const scale = windows.scaleOf(candle, last);
      // Written this way round, the test also stops NaN.
      if (!(scale > 0)) continue;
      // The bound is read anew for each window, since the pool changes as the scan goes on.
      const mse = distance(candle, last, scale, poolBound(pool, poolSize));
      if (mse < Infinity) heapKeep(pool, { mse, candle }, poolSize);
    }
  }

  for (let from = 0; from < count; from += windowsBetweenPauses) {
    if (from % windowsBetweenReports === 0) progress?.(from / count);
    await pause?.();
    // A batch is never broken off; a cancelled search rejects before its next one.
    if (cancelled?.()) throw new Error('Recherche remplacée par une nouvelle demande.');
    // The first candle with a full window behind it is length - 1: candle 19 for a pattern of 20.
    compare(Math.max(from, pattern.length - 1), Math.min(count, from + windowsBetweenPauses));
  }

  const { direction, reference } = recognitionReferenceTrend(pattern, { minutes, asOf, trendReference });
  const matches = chooseAnalogs(pool, frame, windows, query, direction);
  const anchor = pattern[pattern.length - 1].c;
  const atr = shapeAtr(pattern);
  return {
    matches,
    ...summarizeRecognition(matches, direction, anchor, atr),
    trendReference: reference,
    anchor,
    atr,
    pattern,
    horizon,
    partialMinutes,
    asOf,
    minutes,
    scanned,
    coverage: { start: data.metadata.start, end: data.metadata.end },
  };
}
