/*
 * Checks the search for breakouts on hand-made minutes, then the summary, then the whole way from
 * a text file to the totals. The helpers place bars by minutes after 09:30 in New York, so delays
 * and deadlines can be read off the lists of highs.
 */
import { expect, test } from 'vitest';
import { frames } from '../../market-time/time/frames';
import type { StatisticsRecord } from '../history/record';
import { breakoutEvents, summarizeBreakouts } from './breakout-events';
import { importedBreakout } from './imported-breakout';

const frame = (key: string) => frames.find(unit => unit.key === key)!;
const open = Date.parse('2024-01-08T14:30Z');
const at = (minute: number, h: number, l = h - 1) => ({ time: open + minute * 60_000, h, l, c: h });

/** Five minutes below 100, then minutes with these highs; the follow-up is of five minutes. */
function follow(highs: number[], key = '5m', unit: 'points' | 'percent' = 'points') {
  const samples = [99, 100, 99, 99, 99, ...highs].map((high, minute) => at(minute, high));
  // The first bar only supplies the level of 100. The second only marks the span in which a
  // breakout may begin; its own high of 200 is never read.
  const bars = [at(0, 100, 98), at(5, 200, 98)];
  return breakoutEvents(bars, samples, frame(key), 5, 'bull', unit);
}

test('a breakout is followed from the next minute on', () => {
  // The 115 in minute 6 breaks the level, and counting starts at its end. The 110 therefore comes
  // after 2 minutes and the 126 after 3, while the 15 points of the breaking minute itself reach
  // no target.
  expect(follow([100, 115, 109, 110, 126, 101, 100])).toEqual([
    { hits: [2, 3, undefined, undefined, undefined, undefined], continuation: 26 },
  ]);
  expect(follow([100, 100.25, 100, 100.05, 100.3, 90, 90], '5m', 'percent')[0]).toMatchObject({
    hits: [2, 3, 3, undefined, undefined, undefined],
  });
});

test('a breakout without a whole follow-up in its trading day does not count', () => {
  const highs = [101, 101, 101, 101, 101, 101];
  expect(follow(highs)).toHaveLength(1);
  // The breakout in minute 5 needs samples until minute 11, but these end at minute 10.
  expect(follow(highs.slice(0, 5))).toEqual([]);
  // The first high above 100 comes in minute 10, just after the second bar has ended.
  expect(follow([100, 100, 100, 100, 100, 101, 101, 101, 101, 101, 101])).toEqual([]);

  const bars = [at(0, 100, 98), at(5, 200, 98)];
  const samples = [99, 99, 99, 99, 99, ...highs].map((high, minute) => at(minute, high));
  const find = (later: number, minutes = samples) => {
    // Bars and samples move together, so only their place in the trading day changes.
    const move = (list: typeof bars) => list.map(bar => ({ ...bar, time: bar.time + later * 60_000 }));
    return breakoutEvents(move(bars), move(minutes), frame('5m'), 5, 'bull', 'points').length;
  };
  // The follow-up ends at 09:41, or later by so many minutes: at 17:00 and at 17:01.
  expect([find(439), find(440)]).toEqual([1, 0]);
  // Without minute 7 the samples no longer join up, and a follow-up with a gap is dropped.
  expect(find(0, samples.toSpliced(7, 1))).toBe(0);
});

test('the summary counts movements and delays', () => {
  const events = [3, 3, 5, 5, 7].map(delay => ({
    hits: [delay, delay > 5 ? 9 : undefined, undefined, undefined, undefined, undefined],
    continuation: delay > 5 ? 25 : 10,
  }));
  const { total, bins, thresholds } = summarizeBreakouts(events, 'points');
  expect([total, bins]).toEqual([5, [0, 4, 1, 0, 0, 0, 0]]);
  // The delays 3 and 5 both occur twice; the mode is the smaller one.
  expect(thresholds[0]).toEqual({
    points: 10,
    reached: 5,
    durations: { median: 5, mean: 4.6, min: 3, max: 7, mode: 3 },
  });
  expect(thresholds[1].reached).toBe(1);
  expect(thresholds[2].durations).toBeUndefined();
});

test('a kept history is read session by session, and its period chooses the sessions', async () => {
  // Two evenings: each begins with an hour at 100 and ends with a rise to 130 at 19:05.
  const lines = ['2023-12-28', '2024-01-08', '2024-01-09'].flatMap(date =>
    Array.from({ length: 120 }, (_, minute) => {
      // Each evening has one breakout, at 19:05 over the high of 100. Later bars only equal the
      // 130 before them, which is not a break.
      const price = minute < 65 ? 100 : 130;
      const clock = `${18 + Math.floor(minute / 60)}:${String(minute % 60).padStart(2, '0')}`;
      return `${date},${clock},${price},${price},${price},${price}`;
    }),
  );
  const record = (text: string[]): StatisticsRecord => ({
    name: 'nq.csv',
    rows: [['2023-12-29'], ['2024-01-10']],
    valid: 360,
    ignored: 0,
    file: new File([text.join('\n')], 'nq.csv'),
    zone: 'NY',
    savedAt: 0,
  });
  const read = async (period: string, text = lines) =>
    (await importedBreakout(record(text), frame('5m'), period, 30, () => {})).bull.points;
  // The follow-up stays 30 points above the level, which puts all three in the third bin.
  expect(await read('all')).toMatchObject({ total: 3, bins: [0, 0, 3, 0, 0, 0, 0] });
  // The evening of December 28 belongs to the session of December 29, so the year 2024 leaves it
  // out.
  expect((await read('2024')).total).toBe(2);
  expect((await read('3y')).total).toBe(3);
  await expect(read('all', lines.toReversed())).rejects.toThrow('Trie le fichier par date et heure');
});
