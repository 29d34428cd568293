/*
 * Checks the lines that `curvesLayer` plans and paints: when a value becomes visible, which VWAP
 * lines a focus replaces, and what remains of an average that a focus names. The first test
 * follows the drawn canvas path, the others read the marks and prices of the plan directly.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { chartAverageKey } from '../indicators/chart-averages';
import type { ChartFacts, ChartInput, VwapSource } from '../types';
import { curvesLayer } from './curves';
import { candles, drawingOf, drawLayers } from './drawn-layers.fixture';

const start = Date.parse('2026-03-05T10:00-05:00');
const bars = candles(start, [100, 102, 104, 106]);
const source = (key: string, prices: number[]): VwapSource => ({
  frame: { key, label: key },
  points: prices.map((price, index) => {
    const time = start + index * minute;
    // Each value becomes known one minute after its own time, at the moment the candle of the same
    // index ends.
    return { time, availableAt: time + minute, price };
  }),
});
const tags = (input: ChartInput, facts: ChartFacts = {}) =>
  curvesLayer()
    .plan(input, facts)
    ?.marks?.map(({ level }) => `${level.tag} ${level.price} ${level.color}`);

test('a candle shows the average price that was known at its end', () => {
  const input = drawingOf(bars, { vwapSources: [source('15m', [101, 102, 103])] });
  const { calls, layout } = drawLayers([curvesLayer()], input);
  const { x, y } = layout;
  // Keeps only path points at the height of one of the three prices, which drops the other lines
  // drawn.
  const path = calls
    .filter(({ name }) => name === 'moveTo' || name === 'lineTo')
    .map(({ args }) => args as [number, number])
    .filter(([, height]) => [101, 102, 103].some(price => y(price) === height));
  // Two steps up, and the forming candle keeps the last value to its right edge.
  expect(path).toEqual([
    [x(-0.5), y(101)],
    [x(1), y(101)],
    [x(1), y(102)],
    [x(2), y(102)],
    [x(2), y(103)],
    [x(3.5), y(103)],
  ]);
});

test('the lines of a focus come first and replace those of the same unit', () => {
  const chosen = [source('15m', [101]), source('1h', [102])];
  const input = drawingOf(bars, { vwapSources: chosen, overlays: { '1m': ['SMA'] } });
  // Four candles are too few for an average, so only the VWAP lines have a label.
  expect(tags(input)).toEqual(['VWAP 15m 101 #56dfec', 'VWAP 1h 102 #79c5ff']);
  // The focused 1h line moves to first place and takes the first colour, which pushes 15m to the
  // second.
  expect(tags(input, { focus: { vwap: [source('1h', [50])] } })).toEqual([
    'VWAP 1h 50 #56dfec',
    'VWAP 15m 101 #79c5ff',
  ]);
});

test('an average that a focus names keeps its line and loses its label', () => {
  const long = candles(
    start,
    Array.from({ length: 22 }, (_, index) => 100 + index),
  );
  const input = drawingOf(long, { overlays: { '1m': ['SMA'] } });
  const averages = new Set([chartAverageKey('1m', 'SMA', 10)]);
  expect(tags(input)).toHaveLength(2);
  const plan = curvesLayer().plan(input, { focus: { averages } })!;
  expect(plan.marks!.map(({ level }) => level.tag)).toEqual(['SMA20 1m']);
  // 104.5 is the mean of 100 to 109, the first value of the 10-candle average: its line still
  // counts for the price scale without its label.
  expect(Math.min(...plan.prices!)).toBe(104.5);
});
