/*
 * Checks the two steps that complete a chart's bars with broker history: whole days and older
 * pages. Both read the live state through a callback, so a test can fill it after the steps exist.
 */
import { expect, test } from 'vitest';
import type { ChartMoment } from '../chart/chart-input';
import type { ChartSource } from '../chart/chart-source';
import { createLiveState } from '../feeds/market-state';
import type { Bar } from '../market-time/types';
import { brokerHistorySteps } from './displayed-history';

/**
 * Lasts 10, so a bar from 20 ends where one from 30 begins.
 */
const bar = (time: number, more: Partial<Bar> = {}): Bar => ({
  time,
  endTime: time + 10,
  o: 1,
  h: 1,
  l: 1,
  c: 1,
  ...more,
});
const moment = (unitKey: string) => ({ live: true, unitKey, now: 55 }) as ChartMoment;

test('paged bars stand before all that the feed has, and the lists stay the same while nothing changes', () => {
  const state = createLiveState('ibkr');
  const [, olderPages] = brokerHistorySteps(() => state);
  const source: ChartSource = { closed: [bar(40)], current: bar(50), chartArchive: [bar(30)], revision: 1 };
  expect(olderPages(source, moment('5m'))).toBe(source);
  // The bar from 30 goes since the feed has it, while that from 20 ends just at 30 and stays.
  const bars = [bar(10), bar(20), bar(25), bar(30)];
  state.brokerChartArchives = new Map([['5m', { bars, pages: 1, retryAt: 0 }]]);
  const completed = olderPages(source, moment('5m'));
  // The bar from 25 reaches into the first of the feed.
  expect(completed.chartArchive!.map(({ time }) => time)).toEqual([10, 20, 30]);
  // A new source object with the same lists and revision must yield the remembered list.
  expect(olderPages({ ...source }, moment('5m')).chartArchive).toBe(completed.chartArchive);
});

test('a day of the dated contract goes before the feed’s own, and this before a continuous one', () => {
  const state = createLiveState('ibkr');
  const [days] = brokerHistorySteps(() => state);
  const history = [
    bar(10, { c: 2, continuous: true }),
    bar(20, { c: 2, continuous: true }),
    bar(30, { c: 2 }),
  ];
  state.brokerDailyHistory = {
    before: 0,
    wanted: 9,
    bars: history,
    pending: false,
    startedAt: 0,
    refreshAt: 0,
    checkAt: 0,
  };
  const source: ChartSource = { closed: [bar(20), bar(30)], current: bar(40), revision: 1 };
  // At 55 the bar from 40 has ended at 50, so it joins the closed ones. Close 2 marks the history:
  // it wins at 30, where the day is dated, and loses at 20, where it is continuous.
  const { closed, current } = days(source, moment('1d'));
  // The last day is over, though no trade has closed it.
  expect([closed.map(({ time, c }) => [time, c]), current]).toEqual([
    [
      [10, 2],
      [20, 1],
      [30, 2],
      [40, 1],
    ],
    undefined,
  ]);
});
