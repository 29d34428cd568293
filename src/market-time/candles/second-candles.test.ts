/*
 * Drives five-second candles with trades at chosen offsets from `ten` and reads the series they
 * leave. `seriesOf` closes the forming candle before it records each trade, the order that
 * `recordSecondTrade` relies on. The tests then go on with the same series, so each call depends
 * on the state left by the ones before.
 */
import { expect, test } from 'vitest';
import type { BarSeries } from '../types';
import { closeSecondCandle, recordSecondTrade } from './second-candles';

const ten = Date.parse('2024-03-12T14:00:00Z');

function seriesOf(...trades: [seconds: number, price: number][]): BarSeries {
  const series: BarSeries = { closed: [], revision: 0 };
  for (const [seconds, price] of trades) {
    closeSecondCandle(series, ten + seconds * 1000);
    recordSecondTrade(series, 5, ten + seconds * 1000, price, 1);
  }
  return series;
}

test('trades out of order still give the right open, close and extreme times', () => {
  const series = seriesOf([0, 100], [5.5, 103], [7, 105], [6, 104], [5.2, 101], [6.5, 105]);
  // The trade at 5.2 s comes fifth yet sets the open, and the one at 7 s keeps the close. Of the
  // two highs at 105 the earlier, at 6.5 s, gives `hTime`.
  expect(series.current).toEqual({
    time: ten + 5000,
    endTime: ten + 10_000,
    o: 101,
    h: 105,
    l: 101,
    c: 105,
    v: 5,
    hTime: ten + 6500,
    lTime: ten + 5200,
    firstTrade: ten + 5200,
    lastTrade: ten + 7000,
  });
  recordSecondTrade(series, 5, ten + 4900, 50, 1);
  expect(series.current!.l).toBe(101);
  expect(series.closed.map(bar => bar.time)).toEqual([ten]);
});

test('a candle that missed its first trades is dropped, and a late trade does not bring it back', () => {
  const series = seriesOf([3.2, 100]);
  expect(series.partial).toBe(true);
  expect(closeSecondCandle(series, ten + 4999)).toBeUndefined();
  expect(closeSecondCandle(series, ten + 5000)).toBeUndefined();
  // Nothing is in `closed` and no candle is forming, so `droppedUntil` alone turns this trade
  // away.
  recordSecondTrade(series, 5, ten + 4900, 100, 1);
  expect(series.current).toBeUndefined();

  recordSecondTrade(series, 5, ten + 6000, 101, 1);
  expect(series.partial).toBe(false);
  expect(closeSecondCandle(series, ten + 10_000)).toBe(series.closed[0]);
  expect(series.revision).toBe(1);
});

test('the oldest candles make room', () => {
  const series = seriesOf(
    ...Array.from({ length: 700 }, (_, index): [number, number] => [index * 5, index + 1]),
  );
  // 700 trades close 699 candles, and the oldest 59 are shifted out. The trade at 700 is still
  // forming.
  expect(series.closed).toHaveLength(640);
  expect(series.closed.at(-1)!.c).toBe(699);
});
