/*
 * Runs `archiveVaRDistribution` on small made-up archives whose windows can be counted by hand.
 * Opens stay at 100 while a callback picks the closes, so a window's return is its last close /
 * 100 − 1. The first test looks at where windows begin and end, the second at ranks, progress and
 * a refused horizon.
 */
import { expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { type TestMinute, testArchive } from './archive.fixture';
import { archiveVaRDistribution } from './var-distribution';

const open = Date.parse('2025-03-05T15:00Z');
const horizonMs = 5 * minute;
const work = { pause: async () => {}, progress: () => {} };
const minutes = (count: number, close: (index: number) => number): TestMinute[] =>
  Array.from({ length: count }, (_, index) => {
    const c = close(index);
    return { time: open + index * minute, o: 100, h: Math.max(100, c), l: Math.min(100, c), c };
  });

test('windows hold every minute of their horizon and none after the studied time', async () => {
  const rows = minutes(15, () => 100);
  const windows = async (data: TestMinute[], asOf = Number.MAX_SAFE_INTEGER) => {
    const { n, coverage } = await archiveVaRDistribution(testArchive(data), { horizonMs, asOf }, work);
    return [n, coverage?.start.slice(11, 16)];
  };
  expect(await windows(rows)).toEqual([3, '15:00']);
  // Without its third minute the first window breaks off after two rows. Counting starts anew at
  // 15:03, and the 12 rows left fill two windows.
  expect(await windows(rows.toSpliced(2, 1))).toEqual([2, '15:03']);
  // One ms before the tenth minute ends, nine rows count: one full window and four rows over.
  expect(await windows(rows, open + 10 * minute - 1)).toEqual([1, '15:00']);
  expect(await windows(rows, open)).toEqual([0, undefined]);
});

test('the loss is the nearest rank of each side', async () => {
  // A hundred windows that end at 50.5 to 149.5 % … of their opening price, in steps of one.
  const data = testArchive(minutes(500, index => 50.5 + Math.floor(index / 5)));
  const progress = vi.fn();
  const { n, quantiles } = await archiveVaRDistribution(
    data,
    { horizonMs, asOf: Number.MAX_SAFE_INTEGER },
    { ...work, progress },
  );
  expect(n).toBe(100);
  // Sorted returns run from −0.495 to 0.495. Rank 95 is index 5 from the losing end of a long
  // (−0.445) and index 94 for a short (0.445).
  expect(quantiles.long[0.95]).toBeCloseTo(0.445, 10);
  expect(quantiles.short[0.95]).toBeCloseTo(0.445, 10);
  expect(progress).toHaveBeenLastCalledWith(1);
  // The date 0 is finite, so it is the horizon that is refused.
  await expect(archiveVaRDistribution(data, { horizonMs: 45 * minute, asOf: 0 }, work)).rejects.toThrow(
    'Durée et date VaR valides requises.',
  );
});
