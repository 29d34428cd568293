/*
 * Pins how past trades are followed, selected and counted, using small hand-made archives whose
 * results can be worked out on paper. The first two tests give firstTouch a trade at row 0 and
 * check the kind of ending and its delay. The third runs queryHistory over a flat market with a
 * hand-written index, so that only the selection rules decide which cases count. The last checks
 * the bounds of wilsonInterval.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { type TestMinute, testArchive } from './archive.fixture';
import type { ArchiveIndex } from './context-index';
import { firstTouch } from './first-touch';
import { queryHistory, wilsonInterval } from './outcomes';
import type { OutcomeQuery } from './types';

const open = Date.parse('2025-03-05T15:00Z');

/** Minutes after one that closed at 100: open, high, low, close. */
const after = (...rows: readonly (readonly [number, number, number, number])[]) =>
  testArchive([
    { time: open, o: 100 },
    ...rows.map(([o, h, l, c], index): TestMinute => ({ time: open + (index + 1) * minute, o, h, l, c })),
  ]);

/**
 * The entry equals the close of row 0, so this trade is in the market at 15:01 and its 180 seconds
 * end at 15:04.
 */
const buy = { side: 1, entry: 100, stop: 95, target: 110, seconds: 180 } as const;
/**
 * An entry below the close has to wait for the price to fall to 98, which exercises the paths with
 * a fill inside a minute and without a fill.
 */
const limit = { ...buy, entry: 98 };

// The last column is the delay in minutes. In the late fill, the 15:02 minute opens at 97, so the
// time restarts there and ends at 15:05; the target at 110 is reached in the 15:04 minute, 3
// minutes after entry. Without the restart the trade would have expired at 15:04.
test.each([
  ['opens below the stop', buy, after([94, 111, 93, 100]), 'stop', 1],
  ['reaches the target', buy, after([100, 104, 99, 103], [103, 111, 102, 109]), 'target', 2],
  ['touches both in a minute', buy, after([100, 111, 94, 100]), 'ambiguous', undefined],
  [
    'fills and falls through, closing above the stop',
    limit,
    after([100, 100, 94, 97]),
    'ambiguous',
    undefined,
  ],
  ['fills and closes below the stop', limit, after([100, 100, 94, 95]), 'stop', 1],
  [
    'fills late and then has its whole time',
    limit,
    after([100, 101, 99, 100], [97, 99, 96, 98], [98, 99, 97, 98], [98, 110, 98, 110]),
    'target',
    3,
  ],
  [
    'never fills',
    limit,
    after([100, 101, 99, 100], [100, 101, 99, 100], [100, 101, 99, 100]),
    'unfilled',
    undefined,
  ],
  [
    'goes nowhere',
    buy,
    after([100, 101, 99, 100], [100, 101, 99, 100], [100, 101, 99, 100]),
    'open',
    undefined,
  ],
  ['meets the end of the archive', buy, after([100, 101, 99, 100]), undefined, undefined],
  [
    'sells and reaches the target',
    { ...buy, side: -1, stop: 105, target: 90 },
    after([100, 104, 90, 95]),
    'target',
    1,
  ],
] as const)('a trade that %s', (_, trade, data, kind, minutes) => {
  const outcome = firstTouch(data, 0, trade);
  expect(outcome?.kind).toBe(kind);
  // An undefined number of minutes passes through as undefined, since only a target or a stop has
  // a delay.
  expect(outcome?.delay).toBe(minutes && minutes * minute);
});

test('a trade over the daily break is known, one over a missing minute is not', () => {
  const flat = (time: string): TestMinute => ({ time, o: 100 });
  const overBreak = testArchive(
    ['21:58', '21:59', '23:00', '23:01'].map(clock => flat(`2025-03-05T${clock}Z`)),
  );
  // The time runs out at 22:02, inside the break, and the next row starts at 23:00, so the trade
  // expires as open.
  expect(firstTouch(overBreak, 0, buy)?.kind).toBe('open');
  const overGap = testArchive(
    ['15:00', '15:01', '15:03', '15:04'].map(clock => flat(`2025-03-05T${clock}Z`)),
  );
  // Here 15:02 is missing while the trade runs until 15:04, so a touch could have gone unseen.
  expect(firstTouch(overGap, 0, buy)).toBeUndefined();
});

test('cases never overlap and never end after the studied time', () => {
  const data = testArchive(
    Array.from({ length: 200 }, (_, index) => ({ time: open + index * minute, o: 100, h: 102, l: 99.5 })),
  );
  // A comparable moment every 30 minutes; each case reserves twice its duration.
  const rows = [14, 44, 74, 104, 134];
  // Every feature but the RSI is the same in all cases, so a changed count comes from the filter
  // under test.
  const same = (value: number) => rows.map(() => value);
  const index: ArchiveIndex = {
    index: Uint32Array.from(rows),
    atr: Float32Array.from(same(1)),
    direction: Int8Array.from(same(1)),
    band: Int8Array.from(same(0)),
    rsi: Float32Array.from([40, 50, 60, 60, 60]),
    slot: Uint8Array.from(same(20)),
    minutes: 1,
  };
  const query: OutcomeQuery = {
    side: 1,
    riskAtr: 1,
    rewardAtr: 2,
    offsetAtr: 0,
    direction: 1,
    band: 0,
    slot: 20,
    durationMs: 20 * minute,
    frame: 1,
    asOf: open + 200 * minute,
  };
  // Gives the total, then the oldest and newest entry in minutes after the opening; both stay
  // undefined when nothing matches.
  const starts = (more: Partial<OutcomeQuery>) => {
    const { total, first, last } = queryHistory(data, index, { ...query, ...more });
    return [total, ...[first, last].map(time => time && (time - open) / minute)];
  };
  // Entries fall at 15, 45, 75, 105 and 135, and each reserves 40 minutes. Going back from 135,
  // the one at 105 would end at 145 and is skipped, 75 fits, 45 is skipped and 15 fits.
  expect(starts({})).toEqual([3, 15, 135]);
  expect(starts({ durationMs: 15 * minute })).toEqual([5, 15, 135]);
  expect(starts({ asOf: open + 136 * minute })).toEqual([2, 15, 75]);
  // Both RSI limits are exclusive, so only the case at 50 remains.
  expect(starts({ rsiMin: 40, rsiMax: 60 })).toEqual([1, 45, 45]);
  expect(starts({ momentumLookbackMs: 20 * minute, momentumMinAtr: 0 })).toEqual([2, 75, 135]);
  expect(starts({ slot: 21 })).toEqual([0, undefined, undefined]);

  // The split at 80 also drops the cases at 45 and 75, whose reserved times end at 85 and 115,
  // across the split.
  const sample = queryHistory(data, index, { ...query, splitAt: open + 80 * minute });
  expect(sample).toMatchObject({
    count: { target: 2 },
    duration: { count: 2, median: minute },
    training: { total: 1 },
    validation: { total: 1 },
  });
  expect(() => starts({ durationMs: 59_999 })).toThrow('Paramètres statistiques invalides.');
  expect(() => starts({ biasFrame: '1d', biasDirection: 1 })).toThrow('Le régime journalier');
});

test('the interval of a share stays within 0 and 1', () => {
  expect(wilsonInterval(0, 0)).toBeUndefined();
  expect(wilsonInterval(25, 25)!.low).toBeCloseTo(0.8668, 4);
  expect(wilsonInterval(25, 25)!.high).toBe(1);
  expect(wilsonInterval(0, 25)!.high).toBeCloseTo(0.1332, 4);
});
