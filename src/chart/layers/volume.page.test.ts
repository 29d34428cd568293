/*
 * Runs the volume layer inside a real chart on a page and checks the texts it writes below the
 * canvas. The trades go into a live buffer, `build` wires chart, view and layer together, and each
 * `draw` repeats the whole round from plan to status texts. Clicks go through the view, as a
 * user's would, and need a drawing before them, because the bubbles are hit where they were last
 * painted.
 */
import { beforeEach, expect, test } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import { createVolumeTradeBuffer } from '../../feeds/trade-buffer';
import type { LiveMarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { createChart } from '../chart';
import { createChartView } from '../chart-view';
import type { ChartInput } from '../types';
import markup from './dom.html?raw';
import { candles, drawingOf } from './drawn-layers.fixture';
import { volumeLayer } from './volume';

const start = Date.parse('2026-03-05T10:00-05:00');
/**
 * Each candle reaches one point above and below its close, so the second one, closing at 101,
 * spans 100 to 102 and holds the trades given to it below.
 */
const bars = candles(start, [100, 101, 102, 101]).map(bar => ({ ...bar, h: bar.c + 1, l: bar.c - 1, v: 12 }));
const shown = { footprint: true, bubbles: true };
let market: LiveMarketState;
const text = (id: string) => $(id)!.textContent;
const rows = () =>
  [...$<HTMLTableSectionElement>('chart-footprint-rows')!.rows].map(row =>
    [...row.cells].map(cell => cell.textContent).join(' '),
  );

beforeEach(() => {
  // What stands inside a template element can't be found by id, so the tags are removed and their
  // content becomes part of the page.
  document.body.innerHTML =
    `<canvas id="live-chart" style="width: 800px; height: 500px"></canvas>${markup}`.replaceAll(
      /<\/?template[^>]*>/g,
      '',
    );
  // The switches are changed in place, since the layer's callbacks read this one object; a test
  // that turned one off must not affect the next.
  Object.assign(shown, { footprint: true, bubbles: true });
  market = createLiveState('zirivez');
  market.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  market.volumeTrades = createVolumeTradeBuffer(100);
  // Offsets are minutes after the start: the first three trades fall into the second candle, the
  // last into the fourth. Type 0 counts as bought, 1 as sold and 2 as unknown.
  for (const [offset, price, volume, type] of [
    [1.2, 101, 5, 0],
    [1.5, 101, 4, 1],
    [1.6, 100.5, 3, 0],
    [3.1, 101, 1, 2],
  ])
    market.volumeTrades.add(start + offset * minute, price, volume, type);
});

function build() {
  const view = createChartView(() => {});
  const chart = createChart({ canvas: $<HTMLCanvasElement>('live-chart')!, view });
  chart.layer(volumeLayer({ view, footprint: () => shown.footprint, bubbles: () => shown.bubbles }));
  // `more` is spread last, so a test can also take the market away by passing `market: undefined`.
  const draw = (more?: Partial<ChartInput>) => chart.draw(drawingOf(bars, { market, ...more }))!;
  return { view, chart, draw };
}

test('a click on a bubble reads its volume, and it follows the trades', () => {
  const { view, draw } = build();
  const { x, y } = draw();
  expect(text('chart-volume-bubbles-status')).toBe('Clique sur une bulle pour lire son volume.');
  // With no candle chosen the table reads the last one. Its columns are price, sold, bought,
  // unknown side and total.
  expect(rows()).toEqual(['101,00 0 0 1 1']);

  const { left, top } = $('live-chart')!.getBoundingClientRect();
  // Bubbles stand beside their candle, hence the 14 pixels to the right of its middle.
  const bubble = { clientX: left + x(1) + 14, clientY: top + y(101) };
  expect(view.selectChartCandle(bubble)).toBe(true);
  // The click stored only side and price, so the next drawing reads 5 + 2 = 7 bought, and the
  // candle's total becomes 5 + 4 + 3 + 2 = 14.
  market.volumeTrades!.add(start + 1.7 * minute, 101, 2, 0);
  draw();
  expect(text('chart-volume-bubbles-status')).toMatch(/^Achats · 7 contrats à 101,00 · 5 mars, 10 h 01/);
  expect(text('chart-footprint-status')).toMatch(/ NY · 14 contrats · Volume capté$/);
  expect(rows()).toEqual(['101,00 4 7 — 11', '100,50 0 3 — 3']);

  // Another candle is chosen: it has a bubble at that price, too, but nobody asked for it.
  view.selectChartCandle({ clientX: left + x(0), clientY: top + y(101.9) });
  // No trade falls into the first candle, so its footprint has nothing to list.
  draw();
  expect(text('chart-volume-bubbles-status')).toBe('Clique sur une bulle pour lire son volume.');
  expect(text('chart-footprint-status')).toMatch(/^Aucun volume capté/);
});

test('says why there is no volume, and hides with its switch or behind something else', () => {
  const { chart, draw } = build();
  draw({ replay: true, market: undefined });
  expect(text('chart-volume-bubbles-status')).toMatch(/^Le Replay affiche des bougies agrégées/);
  expect(text('chart-footprint-status')).toMatch(/^Footprint disponible en direct/);
  // Without candles there is no bar to read, yet both texts must still be written although nothing
  // is painted.
  draw({ bars: [], market: undefined });
  expect(text('chart-volume-bubbles-status')).toMatch(/^En attente de transactions/);
  expect(text('chart-footprint-status')).toBe('En attente du contrat ou du graphique.');

  const hidden = () => ['chart-footprint-panel', 'chart-volume-bubbles-legend'].map(id => $(id)!.hidden);
  shown.footprint = false;
  draw();
  expect(hidden()).toEqual([true, false]);
  // The bubble switch is still on here: clearing the chart alone hides the legend.
  chart.clear();
  expect(hidden()).toEqual([true, true]);
});
