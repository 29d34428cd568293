/*
 * Checks where a chart unit gets its candles when it has none of its own, on a made-up market
 * whose clock stands at 10:07:20. Minutes go in through `market`, and the results are candles
 * rebuilt from them, windows that slide, or past bars cut for the technical rules and the pattern
 * search. Several assertions compare with `toBe`, because studies of closed bars can be kept just
 * as long as the same list comes back.
 */
import { expect, test } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import type { Contract } from '../../feeds/types';
import { multiDaySnapshot } from '../../market-time/candles/aggregation';
import { calendarDay as day, minute } from '../../market-time/time/clock';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { createPatternGuides } from '../detectors/pattern-guides';
import { derivedSeries, displayChartSeries } from './displayed-series';
import { technicalRiskSource } from './unit-source';

/** A Wednesday, 10:07 in New York. */
const now = Date.parse('2026-03-04T10:07:20-05:00');
/**
 * 10:07:00, the start of the minute that is still forming at `now`.
 */
const lastMinute = now - 20_000;
const contract: Contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };

/** Bars one after the other; each closes 1 higher, and its range is 2. */
const bars = (count: number, width: number, end: number, fields: Partial<Bar> = {}): Bar[] =>
  Array.from({ length: count }, (_, index) => {
    // `time` is the opening, so the last bar ends exactly at `end`: of 200 minutes up to 10:07,
    // the last opens at 10:06 and closes at 299.
    const c = 100 + index;
    return { time: end - (count - index) * width, o: c - 1, h: c + 0.5, l: c - 1.5, c, v: 1, ...fields };
  });

function market(minutes = 200) {
  const state = createLiveState('zirivez');
  state.contract = contract;
  const series = state.series.get('1m')!;
  series.sessionMinutes = bars(minutes, minute, lastMinute);
  series.closed = series.sessionMinutes.slice(-100);
  // Prices around 500 lie far above the 299 of the last closed minute, so a 501 or 505 in a result
  // proves that the forming minute went in. Its volume of 7 does the same for sums.
  series.current = { ...series.closed.at(-1)!, time: lastMinute, o: 500, h: 505, l: 499, c: 501, v: 7 };
  return state;
}

test('a unit without bars of its own is rebuilt from the minutes until they come', () => {
  const state = market();
  // The history may hold an older state of the forming minute: it counts once.
  state.series.get('1m')!.sessionMinutes!.push({ ...state.series.get('1m')!.current!, v: 3 });
  const rebuilt = displayChartSeries(state, '15m', now)!;
  expect(rebuilt.fromMinutes).toBe(true);
  // The candle opens at 10:00: seven closed minutes with volume 1 and the forming one with 7 make
  // 14. Counting the stored copy as well would give 17.
  expect(rebuilt.current).toMatchObject({ time: now - 7 * minute - 20_000, h: 505, c: 501, v: 14 });
  expect(rebuilt.closed.at(-1)).toMatchObject({ time: rebuilt.current!.time - 15 * minute, v: 15 });

  // A trade moves the forming candle only; studies of the closed ones can be kept.
  state.series.get('1m')!.current!.c = 480;
  const next = displayChartSeries(state, '15m', now + 1000)!;
  expect(next.current!.c).toBe(480);
  expect(next.closed).toBe(rebuilt.closed);
  // The forming candle is copied for each call, so the one handed out earlier keeps its close.
  expect(rebuilt.current!.c).toBe(501);

  // These units leave before any rebuilding: minutes cannot be split into something shorter, and
  // the day is excluded by its key.
  for (const key of ['tick', '30s', '1d'])
    expect(displayChartSeries(state, key, now)!.fromMinutes).toBeUndefined();
  state.series.get('15m')!.closed = bars(1, 15 * minute, lastMinute);
  expect(displayChartSeries(state, '15m', now)).toBe(state.series.get('15m'));
});

test('a derived unit keeps its history for a minute and never changes what others hold', () => {
  const state = market();
  const frame = indicatorFrames.find(({ key }) => key === 'last-30m')!;
  const window = { ...bars(1, minute, now)[0], c: 1 };
  const first = derivedSeries(state, frame, window, now)!;
  const second = derivedSeries(state, frame, { ...window, c: 2 }, now + 1000)!;
  expect(second.closed).toBe(first.closed);
  expect([first.current!.c, second.current!.c]).toEqual([1, 2]);
  expect(first.closed.at(-1)!.endTime).toBe(lastMinute);
  // The history is unchanged here; that the clock has reached 10:08 is enough for a regrouping.
  expect(derivedSeries(state, frame, window, now + minute)!.closed).not.toBe(first.closed);
});

test('a derived unit of days stands on the day of its window’s end', () => {
  const state = market();
  const daily = state.series.get('1d')!;
  daily.closed = bars(40, day, Date.parse('2026-03-03T18:00-05:00'));
  const frame = indicatorFrames.find(({ key }) => key === 'last-2d')!;
  const bar = multiDaySnapshot(daily, now).get('last-2d')!;
  const { current } = derivedSeries(state, frame, bar, now)!;
  // A sliding window of days is placed at its last day, while its open stays that of its first.
  expect(current!.time).toBe(bar.lastTime);
  expect(current!.o).toBe(bar.o);
});

test('a rolling unit has bars only where the minutes cover its window', () => {
  const covered = technicalRiskSource(market(), 'last-1h', now)!;
  expect(covered.current!.c).toBe(501);
  // Windows that overlap the current hour are left out: at 10:07 a past one must have ended by
  // 9:07.
  for (const bar of covered.closed) expect(bar.endTime).toBeLessThanOrEqual(lastMinute - 60 * minute);
  expect(covered.closed.length).toBeGreaterThan(0);
  expect(covered.indicatorLevel('mode', covered.current!)).toMatchObject({ estimated: true });
  // Thirty minutes reach back to 9:37, later than the window's start, so there is no source at all
  // rather than one made of half an hour.
  expect(technicalRiskSource(market(30), 'last-1h', now)).toBeUndefined();
});

test('patterns are looked for in the last candles that had ended, and again only when one closes', () => {
  const state = market();
  const series = state.series.get('5m')!;
  series.closed = bars(300, 5 * minute, lastMinute);
  const seen: Bar[][] = [];
  const names = ['one'];
  const read = createPatternGuides({
    isChosen: key => key === '5m',
    types: () => names,
    // `push` returns the new length, so the first search reports [1], and `seen` gets one entry
    // per search.
    detect: found => [seen.push([...found])],
  });
  const frame = indicatorFrames.find(({ key }) => key === '5m')!;
  expect(read(frame, state, now, now)).toEqual([{ frame, pattern: 1 }]);
  read(frame, state, now, now + 1000);
  expect(seen.map(found => found.length)).toEqual([104]);
  // One millisecond into candle 200, the last candle that had ended is 199.
  read(frame, state, now, series.closed[200].time + 1);
  expect(seen[1].at(-1)).toBe(series.closed[199]);
});
