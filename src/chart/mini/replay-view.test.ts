/*
 * Folds one-minute bars into five-minute candles at several replay clocks.
 */
import { expect, test } from 'vitest';
import { replayMiniChartEntry } from './replay-view';

const minute = 60_000;
const open = Date.parse('2026-03-05T14:30:00Z');
/** From five minutes before the open; a bar's prices are its number. */
const bars = Array.from({ length: 20 }, (_, n) => ({
  time: open + (n - 5) * minute,
  o: n,
  h: n,
  l: n,
  c: n,
  v: 1,
}));
/**
 * Each call copies the array but keeps the same first bar object, by which the earlier folding is
 * found again.
 */
const viewAt = (symbol: string, clock: number) =>
  replayMiniChartEntry({ bars: [...bars], executionPeriod: minute }, symbol, 5, 60, clock)!;
const closes = (clock: number) => viewAt('AAPL', clock).bars.map(({ c }) => c);

test("a stock's card holds only the regular minutes that had ended, also after a rewind", () => {
  // Bar 11 ends a millisecond later, so the second candle closes at 10; bars 0 to 4 precede the
  // open.
  expect(closes(open + 7 * minute - 1)).toEqual([9, 10]);
  const before = viewAt('AAPL', open + 7 * minute);
  expect(viewAt('AAPL', open + 7 * minute + 500)).toBe(before);
  expect(closes(open + 12 * minute)).toEqual([9, 14, 16]);
  expect(before.bars.at(-1)).toMatchObject({ o: 10, c: 11, v: 2 });
  expect(closes(open + 2 * minute)).toEqual([6]);
});
