/*
 * Checks how jumps turn a clock and a number of revealed bars into a target, and how older days
 * enter a replay's contexts. The jump tests share six sparse bars, whose gaps make a step's index
 * and its time differ in what they cross. The last test builds a replay of its own, because the
 * extension changes its contexts in place.
 */
import { expect, test } from 'vitest';
import { globexBounds } from '../../market-time/time/clock';
import { replayStart } from '../../market-time/time/wall-time';
import { extendReplayDailyContext } from './daily-context';
import { replayBarTarget, replayDateTarget, replayQuoteTime, replaySessionTarget } from './jumps';
import { replayOf } from './replay.fixture';
import { replaySessions } from './times';

const at = (text: string) => replayStart(`2026-03-${text}`)!;
/**
 * A volume of 1 makes a candle's volume the number of bars merged into it.
 */
const barAt = (text: string, price = 100) => ({
  time: at(text),
  o: price,
  h: price,
  l: price,
  c: price,
  v: 1,
});
/**
 * 17:30 falls in the daily pause, and 23:00 already belongs to the trading day of 5 March.
 */
const stamps = ['04T09:30:00', '04T09:34:10', '04T09:36:00', '04T17:30:00', '04T23:00:00', '05T09:31:00'];
const data = replayOf(
  stamps.map(stamp => barAt(stamp)),
  at('04T09:30'),
);

// In the second row the candle has ended at 09:35, so the step takes the 09:36 bar and runs to
// 09:40. In the last, the day ended at 17:00, before its 17:30 bar: one execution period past that
// bar gets the step over it.
test.each([
  ['5m', 1, '04T09:30:00', 1, 2, at('04T09:35')],
  ['5m', 2, '04T09:35:00', 1, 3, at('04T09:40')],
  ['5m', 3, '04T09:37:00', -1, 2, at('04T09:35')],
  ['5m', 2, '04T09:35:00', -1, 0, at('04T09:30') - 1],
  ['5m', 5, '05T09:00:00', 1, 6, at('05T09:31:01')],
  ['5m', 6, '05T09:35:00', 1, 6, at('05T09:35')],
  ['1d', 3, '04T17:00:00', 1, 4, at('04T17:30:01')],
])('%s from bar %i at %s, by %i', (key, revealed, clock, direction, index, time) => {
  expect(replayBarTarget(data, key, revealed, at(clock), direction)).toEqual({ index, time });
});

test.each([
  ['a second candle', { local: false }, '04T09:30:59', '04T09:31:00'],
  ['a minute candle', { local: false, executionPeriod: 60_000 }, '04T09:30:00', '04T09:31:00'],
  ['an earlier candle', { local: false }, '04T09:30:40', '04T09:30:41'],
  ['a trade', { local: true }, '04T09:30:59', '04T09:30:59'],
])('the price of %s counts as quoted from its own time', (_, data, time, quoted) => {
  expect(replayQuoteTime(data, at(time), at('04T09:31:00'))).toBe(at(quoted));
});

test('sessions and dates are those of the trading day', () => {
  const session = (from: string) =>
    replaySessionTarget(data.bars, at('05T08:00'), replaySessions.find(one => one.from === from)!)?.index;
  // The 20:00 session opens on the evening of 4 March, so it finds the 23:00 bar; no bar follows
  // 13:00.
  expect([session('20:00'), session('09:30'), session('13:00')]).toEqual([5, 6, undefined]);
  expect(replayDateTarget(data.bars, '2026-03-05')).toEqual({ index: 5, time: at('04T23:00') });
  expect(replayDateTarget(data.bars, '2026-03-07')).toBeUndefined();
});

test('older days complete the forming week and add closed ones, and nothing later gets in', async () => {
  const day = (noon: string, price: number) => {
    const { start, end } = globexBounds(at(noon));
    return { ...barAt(noon, price), time: start, endTime: end };
  };
  // Pages come newest first. The day at 999 ends after the start and is dropped; the empty page
  // stops the reading short of 10 days.
  const pages = [[day('09T12:00', 90), day('11T12:00', 999)], [day('06T12:00', 80)], []];
  const seconds = [barAt('10T10:00'), barAt('11T10:00')];
  const replay = replayOf(seconds, at('11T09:00'), { readDailyBefore: async () => pages.shift()! });
  await extendReplayDailyContext(replay, 10, new AbortController().signal);
  expect(replay.contexts.get('1d')!.history.map(({ c }) => c)).toEqual([80, 90, 100]);
  // Friday's 80 closes its own week, while Monday's 90 becomes the open of the forming one, whose
  // volume is Monday plus Tuesday.
  expect(replay.contexts.get('1w')).toMatchObject({
    history: [{ c: 80, endTime: at('06T17:00') }],
    current: { o: 90, h: 100, c: 100, v: 2, endTime: at('13T17:00') },
  });
});
