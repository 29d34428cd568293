/*
 * Checks the step that fills a short daily chart, using a fake archive that records the times it
 * is asked for. Chart and archive days come from the same helper but differ in price, 2 against 1,
 * so the result shows which side supplied a bar.
 */
import { expect, test } from 'vitest';
import type { ChartMoment } from '../../chart/chart-input';
import { createLiveState } from '../../feeds/market-state';
import { globexBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { archiveDays } from './chart-days';
import type { ArchiveState } from './client';
import type { ArchiveDailyBar } from './types';

/** The trading days before a time, oldest first. */
function days(before: number, count: number): ArchiveDailyBar[] {
  const found: ArchiveDailyBar[] = [];
  // Each round looks one millisecond before the start of the day just found, which leads to the
  // trading day before it.
  for (let time = before; found.length < count; ) {
    const { start, end } = globexBounds(time - 1);
    found.unshift({ time: start, endTime: end, o: 1, h: 1, l: 1, c: 1, v: 1 } as ArchiveDailyBar);
    time = start;
  }
  return found;
}

test('a short daily chart of Rithmic is completed with the archive’s days', () => {
  const now = Date.parse('2025-03-05T15:00Z');
  const own: Bar[] = days(now, 5).map(({ time, endTime }) => ({ time, endTime, o: 2, h: 2, l: 2, c: 2 }));
  // At 15:00Z the fifth day is still open, so it becomes the current bar and four closed ones
  // remain.
  const [current] = own.splice(-1);
  const state = createLiveState('rithmic');
  state.contract = { id: 'R', name: 'MNQH5', tickSize: 0.25, tickValue: 0.5 };
  const asked: number[] = [];
  const step = archiveDays(
    {
      historicalNqArchive: () => ({ source: 'imported', revision: 1, pending: false }) as ArchiveState,
      historicalDailyBars(asOf) {
        asked.push(asOf);
        return { bars: days(asOf + 1, 40) };
      },
    },
    () => state,
  );
  const source = { closed: own, current, revision: 1 };
  const moment = { live: true, unitKey: '1d', now, barCount: 10 } as ChartMoment;

  const { closed, rithmicDailyArchive } = step(source, moment);
  // The day of 5 March has not ended, so the archive is asked as of the previous close, 17:00 in
  // New York.
  expect(asked).toEqual([Date.parse('2025-03-04T22:00Z')]);
  expect(closed.slice(-4)).toEqual(own);
  expect(closed).toHaveLength(10);
  expect(closed[0]).toMatchObject({ fallbackSource: 'Archive NQ importée', rithmicDailyArchive: true });
  expect(rithmicDailyArchive?.bars).toHaveLength(10);
  // The studies of the chart compare the lists.
  expect(step({ ...source }, moment).closed).toBe(closed);

  // Four closed bars and the current one already make five, so the chart's own list must come back
  // as the same object.
  expect(step(source, { ...moment, barCount: 5 }).closed).toBe(own);
  expect(step(source, { ...moment, unitKey: '5m' })).toBe(source);
  state.feedProvider = 'zirivez';
  expect(step(source, moment)).toBe(source);
});
