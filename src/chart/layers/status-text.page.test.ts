/*
 * Checks the status lines in a real page, from the layers through the chart to the elements of the
 * markup. One draw without displayed candles must fill both lines, and clearing the chart must
 * empty and hide them.
 */
import { expect, test } from 'vitest';
import { $ } from '../../shell/lookup';
import { createChart } from '../chart';
import { createChartView } from '../chart-view';
import { curvesLayer } from './curves';
import markup from './dom.html?raw';
import { candles, drawingOf } from './drawn-layers.fixture';
import { regressionsLayer } from './regressions';

test('the lines under the chart say what is missing, also without a candle, and leave with the chart', () => {
  // What stands inside a `template` element is not part of the document, so its tags are removed
  // for the lookup by id to find the lines.
  document.body.innerHTML = `<canvas id="live-chart"></canvas>${markup}`.replaceAll(
    /<\/?template[^>]*>/g,
    '',
  );
  const chart = createChart({
    canvas: $<HTMLCanvasElement>('live-chart')!,
    view: createChartView(() => {}),
  });
  chart.layer(curvesLayer());
  chart.layer(regressionsLayer(() => ['5m', '1h']));
  const lines = () =>
    ['chart-vwap-status', 'chart-regression-status'].map(id => ($(id)!.hidden ? '' : $(id)!.textContent));

  const bars = candles(Date.parse('2026-03-05T10:00-05:00'), [100, 102]);
  const hour = { frame: { key: '1h', label: '1 h' }, points: [{ time: 0, availableAt: 0, price: 101 }] };
  // With no series, both chosen regression units lack history, while the hourly VWAP still has a
  // point to report.
  const input = drawingOf(bars, {
    bars: [],
    overlays: { '1d': ['VWAP'] },
    series: new Map(),
    vwapSources: [hour],
  });
  chart.draw(input);
  expect(lines()).toEqual([
    'VWAP Globex · données insuffisantes | VWAP 1 h · 101,00',
    '5 min · Historique insuffisant / 1 h · Historique insuffisant',
  ]);
  chart.clear();
  expect(lines()).toEqual(['', '']);
});
