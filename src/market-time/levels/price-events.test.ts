/*
 * Pins the edge cases of level crossings, Fibonacci prices and unusual readings with small
 * hand-made bars. The bar passed in is always the one from before the new price.
 */
import { expect, test } from 'vitest';
import { fibonacciCrossings, fibonacciPrice, fibonacciRetracement } from './fibonacci';
import { alertEvents, indicatorAlerts, priceCrossDirection } from './price-events';

test('leaving a level crosses it, reaching it does not', () => {
  const moves = [
    [100, 101, '↑'],
    [99, 100, ''],
    [100, 99, '↓'],
    [99, 101, '↑'],
    [101, 102, ''],
  ] as const;
  for (const [previous, price, direction] of moves)
    expect(priceCrossDirection(previous, price, 100)).toBe(direction);

  // The open of 100 is the level: going from 99 to 106 passes it and also the high of 105.
  const bar = { o: 100, h: 105, l: 95 };
  expect(alertEvents(bar, 99, 106)).toEqual(['Nouveau high', 'Open ↑']);
  expect(alertEvents(bar, 100, 94)).toEqual(['Nouveau low', 'Open ↓']);
  // Without a previous price the open cannot be crossed, and 105 only equals the high.
  expect(alertEvents(bar, null, 105)).toEqual([]);
});

test('Fibonacci levels are measured from where the bar went', () => {
  // The range is 100, so a ratio of 0.236 gives 200 - 23.6 when rising and 100 + 23.6 when
  // falling.
  const rising = { o: 110, h: 200, l: 100, c: 190 };
  const falling = { o: 190, h: 200, l: 100, c: 110 };
  expect([fibonacciPrice(rising, 0.236), fibonacciPrice(falling, 0.236)]).toEqual([176.4, 123.6]);
  expect([fibonacciRetracement(rising), fibonacciRetracement(falling)]).toEqual([0.1, 0.1]);
  expect(fibonacciCrossings(rising, 151, 149)).toEqual([
    { ratio: 0.5, type: 'fib-daily-0.5', level: 150, direction: '↓' },
  ]);
  expect(fibonacciCrossings(rising, 100, 200)).toHaveLength(5);
  // A close at the open gives no direction, and equal high and low give no range.
  for (const still of [
    { ...rising, c: 110 },
    { ...rising, h: 100 },
  ]) {
    expect(fibonacciPrice(still, 0.5)).toBeUndefined();
    expect(fibonacciCrossings(still, 100, 200)).toEqual([]);
  }
});

test('the limits of unusual readings belong to them', () => {
  const judge = (rsi: number | null, ratio: number | null) =>
    indicatorAlerts({ rsi, volumeRatio: ratio, rangeRatio: ratio }, 1.5);
  expect(judge(70, 1.5)).toEqual({ rsi: 'Surachat', volume: true, volatility: true });
  expect(judge(30, 1.49)).toEqual({ rsi: 'Survente', volume: false, volatility: false });
  expect(judge(null, null)).toEqual({ rsi: '', volume: false, volatility: false });
});
