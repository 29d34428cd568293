/*
 * Covers the general bias and the highlights that go with it. The first tests give units a weight
 * and a direction and check which side wins, how strongly, and with which arguments. The later
 * ones call the highlights directly, at the borders of their thresholds, and check exact scores.
 */
import { expect, test } from 'vitest';
import type { JournalRow } from '../types';
import { baseGeneralOutlook } from './general-outlook';
import { generalHighlights } from './highlights';

const unit = (key: string, direction?: number, fields: Partial<JournalRow> = {}): JournalRow => ({
  key,
  label: key,
  levels: [],
  direction,
  ...fields,
});

const read = (general: Record<string, number>, rows: JournalRow[]) =>
  baseGeneralOutlook(rows, {}, { horizons: { general } });

// The cases walk through the majority rule: 51 of 100 is just enough, an even split is shared, 72
// % reaches the strong class exactly, and one readable unit of two is too few.
test.each<[Record<string, number>, JournalRow[], object]>([
  [
    { '1d': 51, '5m': 49 },
    [unit('1d', 1), unit('5m', -1)],
    { label: 'Biais général haussier faible', tone: 'bull-normal', direction: 1, strength: 'weak' },
  ],
  [
    { '1d': 50, '5m': 50 },
    [unit('1d', 1), unit('5m', -1)],
    { label: 'Biais général partagé', tone: 'neutral', direction: 0, strength: 'weak' },
  ],
  [
    { '1d': 72, '5m': 28 },
    [unit('1d', 0), unit('5m', -1)],
    { label: 'Range dominant', direction: 0, strength: 'strong' },
  ],
  [
    { '1d': 50, '5m': 50 },
    [unit('1d', 1)],
    { label: 'Biais général indisponible', reason: '1/2 unités nécessaires', brief: [] },
  ],
])('weighs all units: %j', (weights, rows, plan) => {
  expect(read(weights, rows)).toMatchObject(plan);
});

test('argues for both sides, also with what a unit says against itself', () => {
  const daily = unit('1d', 1, { biasVotes: { regression: 1, structure: -1 } });
  const short = unit('5m', 1, { biasVotes: { regression: 1, sma: 1 } });
  const plan = read({ '1d': 60, '5m': 20, '1m': 20 }, [daily, short, unit('1m', -1)]);
  // 5m:averages follows rather than 5m:regression, as a pair should differ in both kind and unit.
  // The 1m unit brings weight but no votes, so the bearish argument comes from the bullish daily
  // unit.
  expect(plan.argumentsFound!.map(({ key }) => key)).toEqual([
    'weight:1',
    'argument:1d:regression',
    'argument:5m:averages',
    'weight:-1',
    'argument:1d:structure',
  ]);
  expect(plan.brief!.map(({ key }) => key)).toEqual(['argument:1d:regression', 'argument:1d:structure']);
});

test('highlights a confirmed impulse from twice the usual range and volume on', () => {
  const candleSequence = { available: true, strength: 'strong', direction: 1, confirmsBreakout: true };
  const row = (rangeRatio: number) =>
    unit('5m', 1, {
      candle: { side: 1, body: 5, forming: false, divergent: false },
      candleSequence: candleSequence as JournalRow['candleSequence'],
      rangeRatio,
      volumeRatio: 2.5,
    });
  // A followed impulse is worth 4, and the 5m unit adds 0.5.
  expect(generalHighlights([row(2)])).toMatchObject([{ id: 'Impulsion:5m:1', score: 4.5 }]);
  expect(generalHighlights([row(1.99)])).toEqual([]);
});

test('highlights the two best levels that are not the same price', () => {
  // No row gives a usual range, so the radius is 8 ticks of 0.25 = 2, and levels within 2 ticks =
  // 0.5 count as the same price.
  const market = { price: 100, tickSize: 0.25, confluence: { low: 99.5, high: 100.5 } };
  const dayLevels = [
    { label: 'High of Day', price: 100.25 },
    { label: 'Low of Day', price: 98 },
  ];
  const highlights = generalHighlights([], { ...market, dayLevels });
  // The high at 100.25 would score 3 + 2 * (1 - 0.25 / 2) = 4.75, but it lies within 0.5 of the
  // zone's nearest price, 100. The low at 98 lies right on the radius and keeps its bare 3.
  expect(highlights.map(({ text }) => text)).toEqual([
    'Zone de confluence · 99,50 à 100,50 · au prix actuel',
    'Plus bas du jour · 98,00 · près du prix',
  ]);
  expect(highlights.map(({ score }) => score)).toEqual([6, 3]);
  // One tick further the distance is 2.25, beyond the radius, so only the zone remains.
  const far = [{ label: 'Low of Day', price: 97.75 }];
  expect(generalHighlights([], { ...market, dayLevels: far })).toHaveLength(1);
});
