/*
 * Checks which candles a study gets to see at a given time and when its kept result is reused.
 * Both parts share one series of ten ended candles and a forming one, which the second part then
 * closes in place.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { chartBars } from '../chart-data';
import { chartIndicatorBars, closedStudy } from './closed-study';

const fiveMinutes: Frame = { key: '5m', label: '5 min', minutes: 5 };
const bar = (index: number, c: number): Bar => ({ time: index * 5 * minute, o: c, h: c, l: c, c });

test('a unit is read up to the candles that had ended', () => {
  const closed = Array.from({ length: 10 }, (_, i) => bar(i, i));
  const source: BarSeries = { closed, current: bar(10, 10), revision: 0 };
  const read = (cutoff: number, limit = 3) =>
    chartIndicatorBars(fiveMinutes, source, cutoff * minute, chartBars, limit).map(({ c }) => c);
  expect(read(Infinity)).toEqual([7, 8, 9]);
  expect(read(40)).toEqual([5, 6, 7]);
  // Candle 7 runs from minute 35 to 40, so at 39 it is still open.
  expect(read(39)).toEqual([4, 5, 6]);

  let runs = 0;
  const study = closedStudy(bars => {
    runs++;
    return bars.length;
  });
  const ask = (cutoff: number) => study(fiveMinutes, source, cutoff * minute, chartBars, 20);
  expect([ask(50), ask(51), ask(54)]).toEqual([10, 10, 10]);
  expect(runs).toBe(1);
  source.closed.push(source.current!);
  source.current = undefined;
  // Candle 10 ends at 55; a cutoff of 54 is a different input, so the study runs again without it.
  expect([ask(55), ask(54)]).toEqual([11, 10]);
});
