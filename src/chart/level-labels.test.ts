/*
 * Checks how labels of the price column are spread, which ones survive when space is short and how
 * their names shrink on a narrow chart. The expected numbers follow from a label gap of 14 pixels.
 */
import { expect, test } from 'vitest';
import type { LevelKind } from '../market-time/types';
import { priceLabel } from './layers/level-lines';
import { placeLevelLabels, readableLabels } from './level-labels';

/**
 * Price 0 lies at height 200 and each point is one pixel. The index shows which label went where
 * after sorting.
 */
const place = (prices: number[], top = 0, bottom = 200) =>
  placeLevelLabels(
    prices.map((price, index) => ({ price, index })),
    price => 200 - price,
    top,
    bottom,
  ).map(({ index, labelY }) => [index, labelY]);

test('labels keep their distance, and of two at one price the earlier one stands higher', () => {
  expect(place([100, 100, 40])).toEqual([
    [0, 100],
    [1, 114],
    [2, 160],
  ]);
  // The heights are 198, 199 and 1. Going down gives 10, 198 and 212; going back up from 200 pulls
  // the last two to 200 and 186.
  expect(place([2, 1, 199], 10)).toEqual([
    [2, 10],
    [0, 186],
    [1, 200],
  ]);
  // Too many for the plot: the highest ones leave it upwards, none covers another.
  const crowd = place(Array.from({ length: 20 }, () => 100));
  // The lowest label sits on the bottom edge and the first ends up at 200 - 19 * 14 = -66.
  expect(crowd.map(([, labelY]) => labelY)).toEqual(crowd.map((_, index) => 200 - (19 - index) * 14));
});

test('the last price and the orders keep their labels when the room is short', () => {
  const label = (price: number, kind: LevelKind) => ({ price, kind });
  const labels = [
    label(130, 'fib'),
    label(101, 'extreme'),
    label(500, 'replay-order'),
    label(99, 'average'),
    label(100, 'last-price'),
  ];
  const readable = (height: number) => readableLabels(labels, height, 100).map(({ price }) => price);
  expect(readable(70)).toHaveLength(5);
  // Room for 56 / 14 = 4: the `fib` label goes, being 30 away from the market at 100. The order at
  // 500 stays despite its distance, and the given order is kept.
  expect(readable(56)).toEqual([101, 500, 99, 100]);
  expect(readable(28)).toEqual([500, 100]);
});

test.each<[LevelKind, string, string]>([
  ['risk-limit', 'MLL prévu · Short 1', 'MLL'],
  ['risk-limit', 'Perte jour · DLL', 'DLL'],
  ['risk-limit', 'Perte jour · local', 'Perte jour · local'],
  ['position-entry', 'Pos. · VevozudU · 50K-EVAL-4101', '50K-EVAL-4101'],
  ['session-open', 'Open Globex 18 h 00', '18 h 00'],
])(
  'a narrow chart leaves the candles their room: a %s is told as short as it can be',
  (kind, label, name) => {
    const mark = { rank: 1, line: 'under' as const, level: { label, kind, price: 1, color: '' } };
    // The second argument asks for the short name. The third case has none and keeps its full
    // label.
    expect([priceLabel(mark).name, priceLabel(mark, true).name]).toEqual([label, name]);
  },
);
