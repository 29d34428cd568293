/*
 * Checks the replay's parts with made-up rows: the window around a trade, the candles, the
 * snapshots, the market clock and the marks. `series` supplies rows whose prices follow from their
 * index, so expected values can be worked out by hand. The clock test passes in its own wall time
 * instead of waiting.
 */
import { expect, test } from 'vitest';
import type { BacktestTrade } from '../run/types';
import { aggregateTestBars } from '../tracker.fixture';
import type { HistoryBar } from '../types';
import { candlesBetween, groupCandles } from './candles';
import { tradeReplaySelection } from './selection';
import { type ChartSubject, executionMarks } from './subject';
import { createTickReplayClock, prepareTickReplay } from './tick-replay';

const ten = Date.parse('2026-03-04T15:00Z');
const minute = 60_000;
const tick = (time: number, c: number, contractCode?: string): HistoryBar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  v: 2,
  contractCode,
});
/**
 * Prices stay between 100 and 130 and repeat after 31 rows.
 */
const series = (
  count: number,
  step: number,
  from = ten,
  code: (index: number) => string | undefined = () => undefined,
) =>
  Array.from({ length: count }, (_, index) =>
    tick(from + index * step, 100 + ((index * 7) % 31), code(index)),
  );

// `first` counts minutes from the entry, which is at row 400. The requested start, five seconds
// earlier, lies in the period that begins at row 395; sixty periods before it lead to row 95, so
// -305. The exit time ends the window after 411 rows, and 411 - 95 = 316. With a roll at row 380
// only three periods fit, and an `exitIndex` of 405 cuts the end to 406 rows.
test.each([
  ['five hours of context', 0, 420, { first: -305, contextBars: 60, length: 316 }],
  ['a young contract', 380, 420, { first: -20, contextBars: 3, length: 31 }],
  ['an exit before the last bar of its time', 0, 405, { first: -305, contextBars: 60, length: 311 }],
])('the bars around a trade: %s', (_, roll, exitIndex, expected) => {
  const history = series(500, minute, ten - 400 * minute, index => (index < roll ? 'old' : 'new'));
  const trade = { entryTime: ten, exitTime: ten + 10 * minute, exitIndex, contractCode: 'new' };
  const { bars, contextBars, startTime } = tradeReplaySelection(history, trade);
  expect({ first: (bars.at(0)!.time - ten) / minute, contextBars, length: bars.length }).toEqual(expected);
  expect(startTime).toBe(ten - 5000);
});

test.each(['1s', '100t', '1m', '1h', '1d'])('candles made on demand are those of a run: %s', async frame => {
  const ticks = series(9050, 1700);
  const candles = await groupCandles(ticks, frame, 'bars');
  const expected = aggregateTestBars(ticks, frame, true).map(({ openCross: _, ...bar }) => bar);
  expect(candlesBetween(candles, 0, candles.length)).toEqual(expected);
});

test('an overview joins 2000 candles by three', async () => {
  const { overview } = await groupCandles(series(2000, minute), '1m', 'bars');
  expect(overview).toHaveLength(667);
  // Rows 3, 4 and 5 have the prices 121, 128 and 104, since 35 % 31 is 4.
  expect(overview[1]).toMatchObject({
    time: ten + 3 * minute,
    end: ten + 6 * minute,
    o: 121,
    h: 128,
    l: 104,
    c: 104,
  });
});

test('a replay counts anew at a roll, and shows nothing after its trade, forwards and backwards', async () => {
  const replay = await prepareTickReplay(
    series(250, 10, ten, index => (index < 150 ? 'A' : 'B')),
    '100t',
  );
  const volumes = (index: number) => replay.snapshot(index).bars.map(({ v }) => v);
  // The order matters: going back within a candle rebuilds the forming bar, while going on from
  // 150 to 160 extends it. At 160, eleven trades of volume 2 since the roll make 22.
  expect([249, 150, 160, 152, 99].map(volumes)).toEqual([
    [200, 100, 200],
    [200, 100, 2],
    [200, 100, 22],
    [200, 100, 6],
    [200],
  ]);
  await expect(prepareTickReplay([tick(2, 1), tick(1, 1)], '1m')).rejects.toThrow('Ticks non ordonnés');
});

test('market time follows the wall clock at its speed, up to the end', async () => {
  const replay = await prepareTickReplay([tick(ten, 1), tick(ten, 2), tick(ten + 2000, 3)], '1m');
  let wall = 0;
  const clock = createTickReplayClock(replay, 0, 10, () => wall, { endTime: ten + 9000 });
  wall = 100;
  expect(clock.advance()).toEqual({ index: 1, time: ten + 1000, done: false });
  wall = 150;
  // The 50 ms before the change still count at 10, which brings the time to 1500; 250 is then held
  // to 100, so the next 10 ms add 1000.
  clock.setSpeed(250);
  wall = 160;
  expect(clock.advance()).toEqual({ index: 2, time: ten + 2500, done: false });
  wall = 999;
  expect(clock.advance()).toEqual({ index: 2, time: ten + 9000, done: true });
});

test('marks keep to the window, and a crowd of them loses its labels alone', () => {
  const trades = series(5000, 1000).map(
    ({ time }) => ({ entryTime: time, exitTime: time + 500, entry: 1, exit: 2, side: -1 }) as BacktestTrade,
  );
  const candles = aggregateTestBars(series(10, minute, ten + 100), '1m');
  const marks = (subject: Partial<ChartSubject>) => executionMarks(subject as ChartSubject, candles);
  expect(marks({ trade: { ...trades[0], entryTime: ten - 1 } })).toMatchObject([
    { label: 'S 2,00', direction: 1 },
  ]);
  const crowd = marks({ trades });
  // The ten minutes hold 601 entries, as both ends count, and 600 exits.
  expect(crowd).toHaveLength(1201);
  expect(new Set(crowd.map(({ label }) => label))).toEqual(new Set(['']));
});
