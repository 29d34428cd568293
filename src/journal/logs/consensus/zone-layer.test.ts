/*
 * Checks the two calculations behind a proposal's box without drawing anything. Times first become
 * places among the candles, then those places and the two prices become pixels, cut to the chart.
 * The bars and the surface are small enough to work out each result by hand.
 */
import { expect, test } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { consensusLogGeometry, plottedSpan } from './zone-layer';

const five = { key: '5m', label: '5 min', minutes: 5 };
const tick = { key: 'tick', label: '100 ticks' };
const bar = (time: number, endTime?: number): Bar => ({ time, endTime, o: 1, h: 1, l: 1, c: 1 });
const bars = [0, 5, 10].map(time => bar(time * minute));

test('a span of time lies over the parts of the candles that it covers', () => {
  const over = (start: number, end: number) =>
    plottedSpan(bars, five, { start: start * minute, end: end * minute });
  // Candle 1 runs from minute 5 to 10, so minute 6 lies at 1 + 1/5 and minute 8 at 1 + 3/5.
  expect(over(6, 8)).toEqual({ from: 1.2, to: 1.6 });
  expect(over(2.5, 10)).toEqual({ from: 0.5, to: 2 });
  expect(over(7.5, 7.5)).toEqual({ from: 1.5, to: 1.5 });
  expect(over(-3, 40)).toEqual({ from: 0, to: 3 });
  expect(over(15.1, 20)).toBeUndefined();
  // The middle bar has no length, so its trade counts as 1.5; the last one is covered for 4/8 of
  // its length.
  const trades = [bar(0, 10), bar(12, 12), bar(12, 20)];
  expect(plottedSpan(trades, tick, { start: 11, end: 16 })).toEqual({ from: 1.5, to: 2.5 });
});

test('the zone stands between stop and target, and never gets too thin to be seen', () => {
  const surface = {
    left: 100,
    candleRight: 160,
    top: 10,
    bottom: 110,
    spacing: 20,
    y: (price: number) => 110 - price,
  };
  const zone = (side: 1 | -1, stop: number, target: number, from: number, to: number) =>
    consensusLogGeometry({ side, stop, target }, { from, to }, surface);
  expect(zone(1, 20, 60, 1, 2)).toEqual({ left: 120, width: 20, top: 50, bottom: 90 });
  // At the right edge a box without width gets 2 pixels and moves left to 158; the target at y 130
  // is cut at 110.
  expect(zone(-1, 60, -20, 3, 3)).toEqual({ left: 158, width: 2, top: 50, bottom: 110 });
  // Both prices are above the chart.
  expect(zone(1, 200, 300, 0, 1)).toMatchObject({ top: 10, bottom: 110 });
});
