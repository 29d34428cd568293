/*
 * Checks, on a replay stopped at 18:07 New York time, which candles count as closed and how daily
 * bars replace minute data.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { chartVolatilityRows, readChartMinutes } from './chart-minutes';

const at = (text: string) => Date.parse(`2024-01-${text}-05:00`);
const bar = (text: string, h = 101) => ({ time: at(text), o: 100, h, l: 99, c: 100 });
const replay = {
  replayTime: at('09T18:07'),
  series: new Map([
    ['1m', { closed: ['09T16:30', '09T17:30', '09T18:04', '09T18:05', '09T18:07'].map(text => bar(text)) }],
    ['1d', { closed: [bar('08T18:00', 120), bar('09T18:00', 130)] }],
  ]),
} as unknown as MarketState;

// Minutes count from the 18:00 open, so 16:30 is 22.5 × 60 = 1350; 17:30 falls between sessions
// and the 18:07 bar is still open. At width 5 the candle from 18:05 ends at 18:10, too late. At
// 240 the candle holding 16:30 is cut off at 17:00 and so has closed, while the one from 18:00
// runs on.
test.each([
  [1, [1350, 4, 5]],
  [5, [1350, 4]],
  [240, [1350]],
])('a replay gives only the minutes of closed candles of %i min', (width, expected) => {
  const minutes: number[] = [];
  readChartMinutes(replay, (_, minute) => minutes.push(minute), width);
  expect(minutes).toEqual(expected);
});

test('complete sessions leave out the running one, and a finished daily bar wins', () => {
  expect(chartVolatilityRows(replay).map(([date]) => date)).toEqual(['2024-01-09', '2024-01-10']);
  // The high of 120 comes from the daily bar; the minutes alone reach 101, as the next line shows.
  expect(chartVolatilityRows(replay, 0, true)).toEqual([['2024-01-09', 18, 100, 120, 99, 100]]);
  expect(chartVolatilityRows(replay, 0, true, false)).toEqual([['2024-01-09', 16, 100, 101, 99, 100]]);
});
