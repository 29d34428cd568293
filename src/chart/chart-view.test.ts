/*
 * Drives a chart view directly with four bars and a hand-made plot instead of a real drawing. A
 * fresh view, selection and mapping precede each test, so clicks at window points can be checked
 * by the bar, price or hint they leave behind.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Bar } from '../market-time/types';
import { createChartView } from './chart-view';
import { recordingCanvas } from './recording-canvas.fixture';

const bars: Bar[] = [1, 2, 3, 4].map(time => ({ time, o: 1, h: 1, l: 1, c: 1 }));
const plot = {
  left: 0,
  right: 120,
  top: 0,
  bottom: 100,
  candleWidth: 100,
  tickSize: 0.25,
  lower: 100,
  span: 10,
  readOnly: false,
};
const { canvas } = recordingCanvas(200, 100);
const at = (clientX: number, clientY = 50) => ({ clientX, clientY });
const market = {};
let hint = '';
let view = createChartView();

beforeEach(() => {
  view = createChartView(text => {
    hint = text;
  });
  // Has to come before `place`, because `chartSelection` drops the plot of the last drawing.
  view.chartSelection(bars, '1m', market);
  view.place(canvas, plot);
});

test('a click selects a candle and a second one lets it go; the gap beside the candles selects nothing', () => {
  expect(view.selectChartCandle(at(60))).toBe(true);
  expect(view.selectedBar).toBe(bars[2]);
  expect(view.selectChartCandle(at(110))).toBe(false);
  // A refreshed bar of the same time is the same candle; another market is not.
  const refreshed = bars.map(bar => ({ ...bar }));
  expect(view.chartSelection(refreshed, '1m', market)).toBe(refreshed[2]);
  // The refresh above dropped the mapping, so the click finds no plot until `place` runs again.
  expect(view.selectChartCandle(at(60))).toBe(false);
  view.place(canvas, plot);
  expect(view.selectChartCandle(at(60))).toBe(true);
  expect(view.selectedBar).toBeUndefined();
  view.selectChartCandle(at(60));
  expect(view.chartSelection(refreshed, '1m', {})).toBeUndefined();
});

test('the price cursor reads prices on the grid until the unit changes', () => {
  view.setPriceCursor(true);
  // Height 33 reads 100 + 67 / 100 * 10 = 106.7, which the 0.25 grid turns into 106.75; x 110 lies
  // past the candles and is clamped to the last bar.
  expect(view.selectChartCandle(at(110, 33))).toBe(true);
  expect([view.cursorPrice, view.selectedBar]).toEqual([106.75, bars[3]]);
  expect(hint).toBe('Prix sélectionné · 106,75');
  expect(view.selectChartCandle(at(110, 33))).toBe(false);
  view.chartSelection(bars, '5m', market);
  expect(view.cursorPrice).toBeUndefined();
  expect(hint).toBe('Survole ou touche le graphique pour lire le prix.');
});

test('prices are right on a canvas that the screen shows twice as large', () => {
  const scaled = recordingCanvas(200, 100).canvas;
  scaled.getBoundingClientRect = () => ({ left: 10, top: 20, width: 400, height: 200 }) as DOMRect;
  view.place(scaled, plot);
  const picker = view.chartPricePicker(at(100, 120))!;
  // The scale is 0.5, so window height 120 is canvas height (120 - 20) * 0.5 = 50, the price 105.
  // Height 999 is clamped to the bottom, and 106 lies 10 canvas pixels away, 20 on the screen.
  expect([picker.priceAt(120), picker.priceAt(999), picker.distanceFrom(106)]).toEqual([105, 100, 20]);
  expect(view.chartPricePicker(at(100, 10))).toBeUndefined();
  expect(view.chartPriceAnchor(105)).toEqual({ y: 50, left: 6, top: 0, bottom: 100, maxWidth: 168 });
  view.place(scaled, { ...plot, readOnly: true });
  expect([view.chartPriceAt(at(100, 120)), view.chartPriceAnchor(105)]).toEqual([undefined, undefined]);
  expect(view.selectChartCandle(at(100, 120))).toBe(false);
});

test('what a layer drew under the pointer is selected before its candle, and told when that ends', () => {
  const hit = { distance: 1, bar: bars[0], select: vi.fn(), forget: vi.fn() };
  // x 110 is in the gap beside the candles, where a click counts only because this hit answers for
  // it.
  view.place(canvas, plot, x => (x > 90 ? hit : undefined));
  expect(view.selectChartCandle(at(110))).toBe(true);
  expect(view.selectedBar).toBe(bars[0]);
  expect(hit.select).toHaveBeenCalledOnce();
  view.selectChartCandle(at(60));
  expect(hit.forget).toHaveBeenCalledOnce();
});
