/*
 * Checks the session counts on small made-up archives, where a steadily rising series keeps each
 * expected number countable by hand. `rising` makes the minutes, and `count` runs the whole
 * computation over them with a pause that does nothing.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { type TestMinute, testArchive } from './archive.fixture';
import { computeImportedSessionOdds } from './session-odds';

/** Rising minutes from a time on: each bar continues the trend before it. */
const rising = (from: string, count: number): TestMinute[] =>
  Array.from({ length: count }, (_, index) => {
    const o = 20_000 + index * 4;
    return { time: Date.parse(from) + index * minute, o, h: o + 4, l: o, c: o + 4 };
  });
const count = (minutes: readonly TestMinute[], isRelease = false) =>
  computeImportedSessionOdds(
    testArchive(minutes),
    () => isRelease,
    async () => {},
  );

test('bars are counted by time of day from the twelfth one on', async () => {
  // 08:30 in New York.
  const odds = await count(rising('2025-03-05T13:30Z', 20), true);
  // The first count falls on the twelfth bar, 08:41, so 08:41 to 08:49 give nine: four up to 08:44
  // and five from 08:45 on.
  expect(odds).toEqual({
    '1/exhausted/1/all': [9, 0, 0],
    '1/exhausted/1/s1': [9, 0, 0],
    '1/exhausted/1/h8': [9, 0, 0],
    '1/exhausted/1/post830': [4, 0, 0],
    '1/exhausted/1/post830econ': [4, 0, 0],
    '1/exhausted/1/pre900': [5, 0, 0],
  });
});

test('nothing is counted over a missing minute, in the break or at the weekend', async () => {
  // Without 08:42, twelve bars stand before the hole and eleven after it, so only 08:41 is
  // counted.
  const gap = rising('2025-03-05T13:30Z', 24).toSpliced(12, 1);
  expect(await count(gap)).toEqual({
    '1/exhausted/1/all': [1, 0, 0],
    '1/exhausted/1/s1': [1, 0, 0],
    '1/exhausted/1/h8': [1, 0, 0],
    '1/exhausted/1/post830': [1, 0, 0],
  });
  for (const closed of ['2025-03-05T22:00Z', '2025-03-08T15:00Z', '2025-03-09T21:00Z'])
    expect(await count(rising(closed, 40)), closed).toEqual({});
});

test('the counting ends when its archive was replaced', async () => {
  // The first pause comes before row 0 is read, so even twenty rows meet this rejection.
  const replaced = () => Promise.reject(new Error('Historique remplacé.'));
  const data = testArchive(rising('2025-03-05T13:30Z', 20));
  await expect(computeImportedSessionOdds(data, () => false, replaced)).rejects.toThrow('remplacé');
});
