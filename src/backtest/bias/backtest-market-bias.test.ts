/*
 * Checks which rolling windows and weeks the rebuilt histories count as closed, and that entries
 * made by the bias start where the same table, used as a mere filter, starts to let entries
 * through. The histories are fed directly, the last check runs whole backtests.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { configOf, ruleOf } from '../run/config.fixture';
import { tapeBars } from '../run/minutes.fixture';
import { runBacktest } from '../run/run';
import { makeTracker } from '../tracker';
import { createUnitHistories } from './unit-histories';

test('a rolling hour is known two hours after the first minute, without the window that has just ended', () => {
  const first = Date.parse('2026-03-03T15:07Z');
  const histories = createUnitHistories(new Set(['last-1h']), 0);
  const closedAfter = Array.from({ length: 181 }, (_, index) => {
    const time = first + index * minute;
    histories.addMinute({ time, end: time + minute, o: index, h: index, l: index, c: index, v: 1 });
    return histories.closedFor(new Map(), 'last-1h', time + minute);
  });
  // Minute 119 has just closed, so the only window of this phase is the one ending now, which is
  // dropped.
  expect(closedAfter[118]).toEqual([]);
  // At 120 minutes the phase holds the windows ending at 60 and 120; the later one is dropped.
  expect(closedAfter[119]).toMatchObject([{ time: first, endTime: first + 60 * minute, o: 0, c: 59, v: 60 }]);
  expect(closedAfter[180].map(({ o }) => o)).toEqual([1, 61]);
});

test('the first week of the data and the running one are left out', () => {
  const days = makeTracker('1d');
  const hours = tapeBars('2026-02-11T00:00Z', '2026-03-04T15:00Z', 1, 60 * minute);
  for (const bar of hours) days.add(bar, minute);
  const { closedFor } = createUnitHistories(new Set(['week']), 0);
  // The data run from a Wednesday to a Wednesday three weeks later and touch four weeks, of which
  // the two whole ones remain.
  expect(closedFor(new Map([['1d', days]]), 'week', hours.at(-1)!.time)).toHaveLength(2);
});

test.each([
  ['5m', minute, '2026-03-03T21:00Z'],
  ['5s', 1000, '2026-03-03T13:25Z'],
])(
  'the bias of %s makes an entry exactly where the table begins to allow one',
  async (horizon, resolution, end) => {
    const bars = tapeBars('2026-03-03T13:00Z', end, 1, resolution);
    const frame = resolution === minute ? '1m' : '5s';
    const config = configOf({
      resolution,
      // Each position ends at the open at which it began.
      stop: 0.25,
      slippage: 1,
      biasSelection: { [horizon]: ['bull-weak', 'bull-normal', 'bull-strong'] },
      biasFrames: resolution === minute ? ['1m', '5m', '15m'] : undefined,
      entry: [ruleOf({ type: 'bar-range', threshold: 0, frame })],
      start: bars[bars.length >> 1].time,
    });
    const entries = async (biasEntryEnabled: boolean) =>
      (await runBacktest(bars, { ...config, biasEntryEnabled })).trades.map(({ entryTime }) => entryTime);
    const allowed = await entries(false);
    const unit = resolution === minute ? minute : 5000;
    const isInside = (time: number) => time > config.start + unit;
    // Keeps the first entry of each streak: of minutes 0, 1, 2 and 7, it leaves 0 and 7. The very
    // first entry has none before it and counts as a turn even if its streak began before the
    // start, hence `isInside`.
    const turns = allowed.filter(time => !allowed.some(other => other < time && time - other < 2 * unit));
    // Without turns, the comparison below would pass on two empty lists.
    expect(turns.filter(isInside).length).toBeGreaterThan(1);
    expect((await entries(true)).filter(isInside)).toEqual(turns.filter(isInside));
  },
  60_000,
);
