/*
 * Checks what is computed from the archive's minutes: daily bars, market context, comparable
 * moments, the journal's daily leaning and excerpts. Most cases build a small archive from rising
 * minutes, often with a gap or a cut at a chosen place, and compare the results with values that
 * can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { type TestMinute, testArchive } from './archive.fixture';
import { createContextReader, currentHistoricalContext } from './context';
import { indexHistory } from './context-index';
import { dailyBiasAt, indexDailyBias } from './daily-bias';
import { dailyHistory } from './daily-history';
import { archivedFastAverageBars, archivedMinuteWindow } from './excerpts';
import type { ArchiveDailyBar } from './types';

/** Rising minutes from a time on, with small swings so that every bar has a range. */
const minutes = (from: string, count: number, price = 20_000): TestMinute[] =>
  Array.from({ length: count }, (_, index) => {
    const o = price + index / 4;
    return { time: Date.parse(from) + index * minute, o, h: o + 1, l: o - 1, c: o + 0.25, v: 2 };
  });
/**
 * Keeps month, day, hour and minute in UTC, as in 03-10T20:45.
 */
const clock = (time: number) => new Date(time).toISOString().slice(5, 16);

test('a day that was still running at the end of the archive has no bar', () => {
  const data = testArchive([
    // Half an hour of Monday, also after the close, where nothing counts; then Tuesday until noon.
    ...minutes('2025-03-10T20:30Z', 45),
    ...minutes('2025-03-10T22:00Z', 18 * 60, 21_000),
  ]);
  // Of Monday's 45 minutes, the 30 before 21:00Z count, which gives a volume of 30 × 2 = 60. The
  // last of them opens at 20,000 + 29/4 = 20,007.25, hence the high of 20,008.25 and the close of
  // 20,007.5. Tuesday's session ends at 21:00Z but the data stops at 16:00Z, so it yields nothing.
  expect(dailyHistory(data)).toEqual([
    {
      time: Date.parse('2025-03-09T22:00Z'),
      endTime: Date.parse('2025-03-10T21:00Z'),
      o: 20_000,
      h: 20_008.25,
      l: 19_999,
      c: 20_007.5,
      v: 60,
      firstTime: Date.parse('2025-03-10T20:30Z'),
      lastTime: Date.parse('2025-03-10T20:59Z'),
      observedMinutes: 30,
    },
  ]);
});

test('the state of the market is known from the 200th bar on', () => {
  const bars = minutes('2025-03-10T13:00Z', 200).map(({ time, o, h, l, c, v }) => ({
    time: Number(time),
    o,
    h: h!,
    l: l!,
    c: c!,
    v,
  }));
  // Dropping one bar leaves 199, one too few.
  expect(currentHistoricalContext(bars.slice(1))).toBeUndefined();
  expect(currentHistoricalContext(bars)).toMatchObject({ direction: 1, band: 0, ratio: 1, rsi: 100 });
  // Each bar spans 2 points and opens at the previous close, so there is no gap to widen the true
  // range.
  expect(currentHistoricalContext(bars)!.atr).toBeCloseTo(2, 10);

  const reader = createContextReader();
  for (const { o, h, l, c, v } of bars) reader.feed(o, h, l, c, v!);
  // This bar spans 6 points where the others span 2, and trades 6 where they trade 2, so both
  // ratios are 3.
  reader.feed(20_050, 20_052, 20_046, 20_046, 6);
  expect(reader.context()).toMatchObject({ band: 1, ratio: 3, volumeRatio: 3 });
});

test('comparable moments are complete bars that end on a quarter hour', () => {
  const rows = minutes('2025-03-10T04:00Z', 1200);
  // The bar from 22:40 to 22:45 lacks a minute.
  rows.splice(18 * 60 + 42, 1);
  const { index, slot } = indexHistory(testArchive(rows), 5);
  const ends = Array.from(index, row => clock(Number(rows[row].time) + minute));
  // The 200th five-minute bar from 04:00Z ends at 20:40; 20:45 is the first quarter hour after
  // that.
  expect(ends[0]).toBe('03-10T20:45');
  // 22:45 is absent because the bar ending then lacks its 22:42 minute.
  expect(ends.slice(-6)).toEqual([
    '03-10T22:30',
    '03-10T23:00',
    '03-10T23:15',
    '03-10T23:30',
    '03-10T23:45',
    '03-11T00:00',
  ]);
  expect(slot.at(-1)).toBe(40);
});

test('the journal sees 80 closed days at a time, and its opinion holds from their end on', async () => {
  const days = Array.from({ length: 97 }, (_, day): ArchiveDailyBar => {
    const time = day * 1440 * minute;
    return {
      time,
      endTime: time + 1380 * minute,
      o: 1,
      h: 1,
      l: 1,
      c: day,
      v: 1,
      firstTime: 0,
      lastTime: 0,
      observedMinutes: 1,
    };
  });
  const done: number[] = [];
  const index = await indexDailyBias(
    days,
    {},
    closed => (_, price) => ({ direction: closed.length === 80 && price === 79 ? -1 : undefined }),
    { pause: async () => {}, progress: part => done.push(part) },
  );
  expect([...index.directions.slice(0, 3)]).toEqual([-1, 2, 2]);
  // Days 80 to 97 are read, and 96 is the only multiple of 32 among them, so progress is told
  // once.
  expect(done).toEqual([96 / 97]);
  const { endTime } = days[79];
  // The opinion starts exactly at the end of its day, not a millisecond earlier. The next day's
  // lack of one replaces it rather than letting it carry on.
  expect([endTime - 1, endTime, days[80].endTime].map(time => dailyBiasAt(index, time))).toEqual([
    undefined,
    -1,
    undefined,
  ]);
});

test('excerpts hold whole minutes and whole bars only', () => {
  const data = testArchive(minutes('2025-03-10T14:00Z', 30).filter((_, index) => index !== 9));
  const from = Date.parse('2025-03-10T14:01Z');
  const window = (length: number) => archivedMinuteWindow(data, { from, end: from + length });
  expect(window(2 * minute + 1).map(({ time }) => clock(time))).toEqual(['03-10T14:01', '03-10T14:02']);
  // 29 minutes remain from 14:01 on, and the one at 14:09 is missing. 255 minutes is the longest
  // window allowed.
  expect(window(255 * minute)).toHaveLength(28);
  expect(() => window(256 * minute)).toThrow('Fenêtre de bougies invalide.');

  const bars = (asOf: string, phase = 2) =>
    archivedFastAverageBars(data, { minutes: 5, phase, asOf: Date.parse(asOf) });
  // With phase 2 the bars start at 14:02, 14:07, 14:12 and 14:17. The second lacks 14:09, and the
  // last ends at 14:22, one second after this asOf.
  expect(bars('2025-03-10T14:21:59Z').map(({ time }) => clock(time))).toEqual(['03-10T14:02', '03-10T14:12']);
  expect(bars('2025-03-10T14:22Z').at(-1)).toMatchObject({
    o: 20_004.25,
    h: 20_006.25,
    l: 20_003.25,
    c: 20_005.5,
  });
  // A phase has to be below the bar's length, so 5 is out of range for five-minute bars.
  expect(bars('2025-03-10T14:22Z', 5)).toEqual([]);
});
