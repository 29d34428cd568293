/*
 * Feeds a hand-made archive of two rows through `decodeHistory` and checks the prices it sums up
 * from the differences, then two ways in which it refuses bad input.
 */
import { expect, test } from 'vitest';
import { decodeHistory } from './packed';

const start = Date.UTC(2025, 2, 5, 15) / 1000;
const metadata = (count: number) => ({
  count,
  priceScale: 10_000,
  utcOffsets: [[start, -18_000]] as const,
  start: '',
  end: '',
  source: 'Archive intégrée',
  sourceZone: 'UTC',
  volumeRows: count,
});
// Two minutes, column by column: 20,000 to 20,001 points, then 20,000.5 to 19,999.
const packed = (step = 60) =>
  new Int32Array([start, step, 200_000_000, -5000, 20_000, 0, -10_000, -20_000, 10_000, -15_000, 7, 8])
    .buffer;

test('the differences of a packed archive become prices', () => {
  // The second open counts from the close before, 20,001 − 0.5 = 20,000.5. The other prices count
  // from that open, so the last close is 20,000.5 − 1.5 = 19,999.
  const { time, o, h, l, c, v } = decodeHistory(packed(), metadata(2));
  expect([...time]).toEqual([start, start + 60]);
  expect([o, h, l, c].map(column => Array.from(column, price => price / 10_000))).toEqual([
    [20_000, 20_000.5],
    [20_002, 20_000.5],
    [19_999, 19_998.5],
    [20_001, 19_999],
  ]);
  expect([...v]).toEqual([7, 8]);
});

test('a damaged archive is refused', () => {
  // Three rows need 72 bytes and the buffer has 48. A step of 59 passes that check and fails in
  // the loop.
  expect(() => decodeHistory(packed(), metadata(3))).toThrow('Archive 1 min invalide.');
  expect(() => decodeHistory(packed(59), metadata(2))).toThrow('Bougie historique invalide.');
});
