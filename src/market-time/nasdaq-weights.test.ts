/*
 * Checks that the built-in roster passes the same gate as observed weights, then feeds made-up
 * rows just past its limits on count, total and form.
 */
import { expect, test } from 'vitest';
import { ndxConstituents } from './nasdaq-roster';
import { topWeightedNasdaqRows, weightMap } from './nasdaq-weights';

test('the built-in roster is a whole index with the known leaders', () => {
  const weights = weightMap(ndxConstituents.map(([symbol, , weight]) => [symbol, weight]));
  // A Map keeps insertion order, so this holds the roster itself to symbol order.
  expect([...weights.keys()]).toEqual([...weights.keys()].toSorted());
  expect(weights.size).toBe(101);
  expect(topWeightedNasdaqRows(ndxConstituents).map(([symbol]) => symbol)).toEqual(
    'AAPL NVDA MSFT AMZN SPCX GOOGL GOOG AVGO META TSLA'.split(' '),
  );
});

test('observed weights count only as a whole', () => {
  const entries = (count: number, total = 100) =>
    Array.from({ length: count }, (_, index): unknown[] => [`S${index}`, total / count]);
  const reading = (rows: unknown[]) => () => weightMap(rows);
  for (const count of [94, 111]) expect(reading(entries(count))).toThrow('incomplet');
  for (const total of [97.9, 102.1]) expect(reading(entries(100, total))).toThrow('Total');
  for (const total of [98, 102]) expect(reading(entries(100, total))).not.toThrow();
  // Ninety-nine sound rows keep the count at 100, so only the odd row can fail; S1 repeats a
  // symbol.
  for (const row of [['s1', 1], ['S1', 1], ['S'.repeat(13), 1], ['X', -1], ['X', 101], ['X', '1'], null])
    expect(reading([row, ...entries(99)])).toThrow('invalides');
});
