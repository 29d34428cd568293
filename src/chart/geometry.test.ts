/*
 * Pins the pixel arithmetic of the chart: columns, rows, canvas height, price scale, line
 * positions and time labels. Most heights are written as sums of their bands. The height from
 * `heightInSight` is passed on to `chartRows` and `requiredHeight`, so these three must agree on
 * the same needs.
 */
import { expect, test } from 'vitest';
import {
  chartColumns,
  chartRows,
  crisp,
  heightInSight,
  placeTimeLabels,
  priceScale,
  requiredHeight,
} from './geometry';

const bare = { sessionRows: 0, lanes: [] };
/**
 * Listed against their `order`: the calendar, with 10, must come out above the news, with 40.
 */
const lanes = [
  { id: 'news', order: 40, height: 28 },
  { id: 'calendar', order: 10, height: 24 },
];

test('the candles leave a gap that a projection widens, and a long label never pushes them away', () => {
  expect(chartColumns(900, 90, 60, false)).toEqual({
    width: 900,
    left: 4,
    right: 810,
    candleWidth: 764,
    spacing: 764 / 60,
  });
  // A label of 20 still gets 68 pixels, and the projection takes a quarter of the 828 left: 207.
  // Below, a label of 300 is held to two fifths of 390, which is 156.
  expect(chartColumns(900, 20, 60, true)).toMatchObject({ right: 832, candleWidth: 828 - 207 });
  expect(chartColumns(390, 300, 60, false).right).toBe(390 - 156);
});

test.each([
  ['fifteen labels', requiredHeight(bare, 15), 0],
  ['sixteen labels', requiredHeight(bare, 16), 13 + 249 + 21],
  [
    'volume and lanes',
    requiredHeight({ volume: true, sessionRows: 2, lanes }, 3),
    13 + 245 + 70 + 36 + 52 + 21,
  ],
  ['a wish for the plot', requiredHeight({ ...bare, top: 40 }, 3, 280), 40 + 280 + 21],
  ['a banner over few labels', requiredHeight({ ...bare, top: 70 }, 3), 70 + 120 + 22 + 21],
  ['a card beside the candles', requiredHeight(bare, 3, 220, 500), 13 + 500 + 22],
  ['a full screen', requiredHeight(bare, 90, 0, 0, 700), 700],
])('%s: the canvas is high enough', (_, height, expected) => expect(height).toBe(expected));

test('the rows fill the canvas without overlapping', () => {
  const rows = chartRows(600, { volume: true, sessionRows: 1, lanes, pivotPadding: true });
  // The prices end at 394, volume takes 428 to 486, and the lanes run from 526 to 550 and on to
  // 578, 22 above the canvas end.
  expect(rows).toEqual({
    top: 35,
    bottom: 600 - 22 - 19 - 52 - 21 - 70 - 22,
    volumeTop: 428,
    volumeBottom: 486,
    sessionTop: 510,
    laneTops: new Map([
      ['calendar', 526],
      ['news', 550],
    ]),
  });
});

test('however many labels and cards it has, a chart under covered pixels ends its prices above them', () => {
  const needs = { volume: true, sessionRows: 2, lanes };
  const inSight = heightInSight(needs, 235, 114);
  expect(chartRows(inSight, needs).bottom).toBe(235 - 114);
  expect(requiredHeight(needs, 40, 280, 0, Infinity, inSight)).toBe(inSight);
  // The card's 450 pixels still get their room, which makes 485.
  expect(requiredHeight(needs, 40, 280, 450, Infinity, inSight)).toBe(13 + 450 + 22);
});

test('a price that is no number leaves the scale alone', () => {
  // The finite prices span 10, and 0.07 of that is added at both ends: 99.3 to 110.7. Equal prices
  // get 0.25 on either side, so the span is never zero here.
  expect(priceScale([100, Number.NaN, 110, Infinity], 0.07, 0.25)).toEqual({ lower: 99.3, span: 11.4 });
  expect(priceScale([100, 100], 0.07, undefined)).toEqual({ lower: 99.75, span: 0.5 });
  expect(priceScale([Number.NaN], 0.07, 0.25)).toBeUndefined();
});

test('thin lines fill whole pixels of the screen', () => {
  for (const ratio of [1, 1.25, 1.5, 2, 3]) {
    const thickness = Math.max(1, Math.round(ratio));
    // Back in screen pixels, the line's edge must be whole: at ratio 1.5 the line is 2 thick and
    // its edge lies 1 before the centre.
    const edge = crisp(100.3, 1, ratio) * ratio - thickness / 2;
    expect(edge).toBeCloseTo(Math.round(edge));
  }
});

test('times keep their distance and the earlier wishes win', () => {
  const wishes = [60, 80, 0, 300].map((x, index) => ({ text: 'abcd'.slice(index), x }));
  // "abcd" is 40 wide and centred on 60, so it covers 40 to 80. "bcd" would start at 65 and is
  // dropped; the last two are pushed inside 4 and 200.
  expect(placeTimeLabels(wishes, 4, 200, text => text.length * 10)).toEqual([
    { text: 'abcd', x: 40 },
    { text: 'cd', x: 4 },
    { text: 'd', x: 190 },
  ]);
});
