/*
 * Picks up to 50 past windows closest to the pattern and redraws them, with the minutes that
 * followed, at the pattern's price level and volatility. Candidates are taken from the closest on,
 * and one that overlaps an already chosen window in time is skipped. Each survivor is then
 * described by its history, its future candles and the category of its final move.
 */
import { firstMinute, type RecognitionFrame } from './frame';
import type { PooledWindow } from './pool';
import { shapeAtr } from './shape';
import { recognitionCategory } from './summary';
import type { CandlePrices, FutureCandle, RecognitionMatch, RecognitionQuery } from './types';
import { foldMinutes, frameCandle, type Windows } from './windows';

const mostAnalogs = 50;

/** The closest windows that share no minute, with what followed each, in the pattern's prices. */
export function chooseAnalogs(
  pool: readonly PooledWindow[],
  frame: RecognitionFrame,
  windows: Windows,
  { pattern, horizon, partialMinutes }: RecognitionQuery,
  direction: number,
): RecognitionMatch[] {
  const { data, minutes } = frame;
  const final = pattern.length - 1;
  const anchor = pattern[final].c;
  const atr = shapeAtr(pattern);
  // Archive times are in seconds and mark the start of a minute; the result is its end in
  // milliseconds.
  const endOf = (row: number) => (data.time[row] + 60) * 1000;

  /** The first step completes the forming candle, the last one stops at the horizon. */
  function futureBars(cut: number, toCurrent: (candle: CandlePrices) => CandlePrices): FutureCandle[] {
    const steps: FutureCandle[] = [];
    for (let done = 0; done < horizon; ) {
      // For 5-minute candles with 2 minutes already formed and a horizon of 10, the offsets are 3,
      // 8 and 10; the first and last steps are partial. `partialMinutes` must stay below
      // `minutes`, or the first step wouldn't advance.
      const offset = Math.min(horizon, done ? done + minutes : minutes - partialMinutes);
      const prices = toCurrent(foldMinutes(data, cut + done + 1, cut + offset));
      steps.push({ offset, time: endOf(cut + offset), ...prices, partial: offset - done < minutes });
      done = offset;
    }
    return steps;
  }

  function describe(candle: number, cut: number) {
    const last = windows.lastOf(candle, cut);
    const scale = windows.scaleOf(candle, last);
    // Moves are measured from the window's last close in units of its scale. With a scale of 20
    // and an `atr` of 10, a rise of 30 becomes 15 above the anchor.
    const price = (value: number) => anchor + ((value - last.c) / scale) * atr;
    const toCurrent = ({ o, h, l, c }: CandlePrices) => ({
      o: price(o),
      h: price(h),
      l: price(l),
      c: price(c),
    });
    const history = pattern.map((_, at) => ({
      time: frame.time[candle - final + at] * 1000,
      ...toCurrent(at === final ? last : frameCandle(frame, candle - final + at)),
    }));
    const future = futureBars(cut, toCurrent);
    const projectedChange = future[future.length - 1].c - anchor;
    return {
      history,
      future,
      category: recognitionCategory(projectedChange / atr, direction),
      projectedChange,
    };
  }

  const matches: RecognitionMatch[] = [];
  // The pool is copied because sorting works in place; equal distances go to the earlier candle.
  for (const { mse, candle } of [...pool].sort((a, b) => a.mse - b.mse || a.candle - b.candle)) {
    const cut = windows.cutOf(candle);
    const start = data.time[firstMinute(frame, candle - final)] * 1000;
    const futureEnd = endOf(cut + horizon);
    // The span runs from the first minute of the history to the end of the future. Spans that
    // merely touch are both kept.
    if (matches.some(kept => start < kept.futureEnd && kept.start < futureEnd)) continue;
    const rank = matches.length + 1;
    matches.push({ rank, start, cut: endOf(cut), futureEnd, mse, ...describe(candle, cut) });
    if (rank === mostAnalogs) break;
  }
  return matches;
}
