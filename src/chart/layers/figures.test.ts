/*
 * Follows the figures layer from its plan to the canvas, and checks the search for candles in a
 * span by itself. The sample market feeds both the drawing and the live state, so the recorded
 * calls can be compared with the places of known candles. An undefined plan means that nothing is
 * left to draw.
 */
import { expect, test } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import { minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import type { ChartInput } from '../types';
import { candles, drawingOf, drawLayers } from './drawn-layers.fixture';
import { candlestickKey, candlesWithin, figuresLayer } from './figures';

const start = Date.parse('2026-03-05T10:00-05:00');
const unit = (key: string) => frames.find(frame => frame.key === key)!;

/** A falling market whose newest closed candle is a doji. */
function market(): ChartInput {
  // Six candles are closed and the one at 99 still forms. The one at 100 opens and closes there,
  // between 99 and 101; the others open 2 above their close.
  const bars = candles(start, [110, 108, 106, 104, 102, 100, 99]).map((bar): Bar => {
    const { c } = bar;
    return c === 100 ? { ...bar, h: c + 1, l: c - 1 } : { ...bar, o: c + 2, h: c + 2.5, l: c - 0.5 };
  });
  const state = createLiveState('zirivez');
  state.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  const input = drawingOf(bars, { market: state, overlays: { '1m': ['Chandeliers japonais'] } });
  // The layer hands the market, not the bars of the input, to the pattern search, so its series
  // needs the same candles.
  Object.assign(state.series.get('1m')!, input.source);
  return input;
}

test('a pattern is boxed and named, unless a focus shows its candles', () => {
  const input = market();
  const layer = () => figuresLayer((_, key) => (key === '1m' ? ['long-legged-doji'] : []));
  const { texts, calls, layout } = drawLayers([layer()], input);
  expect(texts()).toContain('Doji à longues jambes · 1 min');
  const [[left, , width]] = calls
    .filter(({ name }) => name === 'strokeRect')
    .map(({ args }) => args as number[]);
  expect(left + width / 2).toBeCloseTo(layout.x(5));

  const doji = { time: start + 5 * minute };
  const figures = new Set([candlestickKey(unit('1m'), { first: doji, last: doji })]);
  expect(layer().plan(input, { focus: { figures } })).toBeUndefined();
  expect(figuresLayer(() => []).plan(input, {})).toBeUndefined();
});

test.each([
  ['inside one candle', 6, 7, [1, 1]],
  ['over several, without the one that starts at its end', 5, 15, [1, 2]],
  ['from before the chart', -10, 5, [0, 0]],
  ['that ended before the chart', -10, 0, undefined],
  ['after the chart', 15, 20, undefined],
])('finds the candles of a span %s', (_, from, to, places) => {
  // The candles start at minutes 0, 5 and 10. A span from 15 begins just as the last one ends, so
  // it finds none.
  const bars = candles(start, [1, 2, 3], 5);
  const found = candlesWithin({ bars, frame: unit('5m') }, start + from * minute, start + to * minute);
  expect(found).toEqual(places);
});
