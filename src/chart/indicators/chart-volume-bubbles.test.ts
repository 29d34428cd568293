/*
 * Checks how footprint levels turn into volume bubbles and which bubble a pointer position picks.
 * Trades pass through `addFootprintTrade` and then `layoutVolumeBubbles`, against a fixed plot
 * whose round numbers let centres and radii be worked out by hand. Results are compared as ordered
 * lists, so the layout order is tested too.
 */
import { expect, test } from 'vitest';
import type { FootprintLevels } from '../../market-time/types';
import { addFootprintTrade } from './chart-footprint';
import { type BubbleGeometry, hitVolumeBubble, layoutVolumeBubbles } from './chart-volume-bubbles';

/** Candles 100 pixels apart; 20 pixels a point from 110 at the top to 90 at the bottom. */
const geometry: BubbleGeometry = {
  x: index => 50 + 100 * index,
  y: price => (110 - price) * 20,
  spacing: 100,
  left: 0,
  right: 400,
  top: 0,
  bottom: 400,
};

function row(...trades: [price: number, volume: number, type: number][]): FootprintLevels {
  const levels: FootprintLevels = new Map();
  for (const [price, volume, type] of trades) addFootprintTrade(levels, price, volume, type, 1);
  return levels;
}

const places = (rows: (FootprintLevels | undefined)[], plot = geometry) =>
  layoutVolumeBubbles(rows, plot).map(({ index, side, price, volume }) => [index, side, price, volume]);

test('each side of a candle shows its four largest levels inside the plot, the largest first', () => {
  const buys = [91, 93, 95, 97, 99, 101].map((price, index): [number, number, number] => [
    price,
    10 + index,
    0,
  ]);
  // Price 120 falls on pixel -200, so its volume of 99 is left out. Buy and unknown tie at 12 and
  // keep the order of `bubbleSides`, because the sort is stable.
  expect(places([undefined, row(...buys, [120, 99, 0], [95, 50, 1], [105, 12, -1])])).toEqual([
    [1, 'sell', 95, 50],
    [1, 'buy', 101, 15],
    [1, 'buy', 99, 14],
    [1, 'buy', 97, 13],
    [1, 'buy', 95, 12],
    [1, 'unknown', 105, 12],
  ]);
});

test('area follows volume, sides stand apart, and no bubble leaves the plot or covers another', () => {
  const [sell, buy] = layoutVolumeBubbles([row([100, 40, 1], [100, 10, 0])], geometry);
  expect(sell).toMatchObject({ side: 'sell', radius: 13, x: 50 - 13 - 4, y: 200 });
  // A quarter of the largest volume gives half its radius: sqrt(10 / 40) * 13 = 6.5.
  expect(buy).toMatchObject({ side: 'buy', radius: 6.5, x: 50 + 6.5 + 4 });
  const narrow = { ...geometry, x: (index: number) => 2 + index };
  // The wanted centre, 2 - 13 - 4 = -15, is moved right until the circle touches the left edge.
  expect(layoutVolumeBubbles([row([100, 40, 1])], narrow)[0].x).toBe(13);
  // Of two that would touch the newer candle's wins.
  expect(places([row([100, 5, 0]), row([100, 5, 0])], narrow)).toEqual([[1, 'buy', 100, 5]]);
  expect(places([row([100, 5, 0])], { ...geometry, bottom: 9 })).toEqual([]);
  expect(places([row([100, 5, 0])], { ...geometry, right: 49 })).toEqual([]);
});

test('the pointer takes the bubble whose edge is nearest', () => {
  const bubbles = layoutVolumeBubbles([row([100, 40, 1]), row([100, 40, 1])], geometry);
  const [newer, older] = bubbles;
  // 17 pixels from the centre is 4 from the edge, which the default slop still includes.
  expect(hitVolumeBubble(bubbles, older.x + 17, older.y)).toBe(older);
  expect(hitVolumeBubble(bubbles, older.x + 18, older.y)).toBeUndefined();
  // Both are within 99 pixels here: the edges lie 45 - 13 = 32 and 55 - 13 = 42 pixels away.
  expect(hitVolumeBubble(bubbles, older.x + 45, older.y, 99)).toBe(older);
  expect(hitVolumeBubble(bubbles, older.x + 55, older.y, 99)).toBe(newer);
});
