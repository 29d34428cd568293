/*
 * Runs real panels on the page's own markup, with a hand-made chart and input in place of the
 * application's. `chartOf` builds both, and each test then calls the layer's `plan` before
 * `after`, as `after` uses up the units that `plan` chose. The tests check which candle of a
 * longer unit stands under each chart candle, the words and size of the lanes, and when the panel
 * hides.
 */
import { beforeEach, expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { chartUnit } from '../chart-input';
import markup from '../controls/dom.html?raw';
import type { ChartInput, ChartLayout } from '../types';
import { drawChartADX } from './chart-adx';
import { drawChartRsi } from './chart-rsi';
import { type SubPanel, subPanelLayer } from './sub-panel';

const start = Date.UTC(2026, 2, 4, 15);
const candles = (count: number, minutes: number, from = start): Bar[] =>
  Array.from({ length: count }, (_, index) => {
    const c = 100 + Math.sin(index) * 5;
    return { time: from + index * minutes * minute, o: c, h: c + 1, l: c - 1, c, v: 1 };
  });

beforeEach(() => {
  // The content of a template is not part of the document, so its tags are removed to let lookups
  // by id find the panels.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

/** Twenty 5-minute candles from 15:00, seen at 16:40, above the hours of the two days before. */
function chartOf(overlays: Record<string, string[]>) {
  const bars = candles(20, 5);
  // Index 47 is the hour from 14:00, 48 the one from 15:00, and 49 the one from 16:00, still
  // forming at 16:40.
  const hours = candles(50, 60, start - 48 * 60 * minute);
  const layout = {
    width: 700,
    left: 6,
    right: 600,
    spacing: 29.7,
    bars,
    frame: chartUnit('5m'),
    // The middle of each column; twenty columns of 29.7 fill the plot from 6 to 600 exactly.
    x: (index: number) => 6 + (index + 0.5) * 29.7,
  } as unknown as ChartLayout;
  const input = {
    overlays,
    unitKey: '5m',
    source: { closed: bars, revision: 0 },
    series: new Map<string, BarSeries>([
      ['1h', { closed: hours.slice(0, -1), current: hours.at(-1), revision: 0 }],
    ]),
    now: start + 100 * minute,
    cutoff: start + 100 * minute,
    bars,
    // Keeps nothing, so the lanes are drawn anew at every call of `after`.
    memo: <T>(_name: string, _deps: unknown[], compute: () => T) => compute(),
  } as unknown as ChartInput;
  return { layout, input, hours };
}

test('a longer unit changes under the candle in which it closed, and its forming candle never shows', () => {
  const { layout, input, hours } = chartOf({ '1h': ['probe'] });
  let shown: (Bar | undefined)[] = [];
  // Keeps the id of the RSI panel, and with it that panel's elements, but has its own overlay
  // name.
  const probe: SubPanel = {
    ...drawChartRsi,
    overlay: 'probe',
    draw(lane) {
      // The study answers the candles themselves as values, so `indexOf` can later find each by
      // identity.
      shown = lane.read((_frame, source) => ({ bars: source!.closed, values: source!.closed }), 100);
      return '';
    },
  };
  const layer = subPanelLayer(probe);
  layer.plan(input, {});
  layer.after!(layout, input);
  // The hour from 15:00 ends with the candle of 15:55.
  expect(shown.map(bar => hours.indexOf(bar!))).toEqual([...Array(11).fill(47), ...Array(9).fill(48)]);
  expect($('chart-rsi-canvas')!.clientWidth).toBe(layout.width);
});

test('a panel has a lane for each unit, says what it waits for, and hides with the chart', () => {
  const { layout, input } = chartOf({ '5m': ['ADX'], '1h': ['ADX'] });
  // Only the 5-minute unit has settings of its own; the hour falls back on the usual ones, which
  // show the DI lines.
  const layer = subPanelLayer(drawChartADX(() => ({ '5m': { period: 14, showDI: false } })));
  const draw = (drawn?: ChartLayout) => {
    layer.plan(input, {});
    layer.after!(drawn, input);
  };
  draw(layout);
  const canvas = $<HTMLCanvasElement>('chart-adx-canvas')!;
  // Two lanes of 105, up to the next height that is sharp on every screen.
  expect(canvas.clientHeight).toBe(212);
  // Twenty candles are too few for period 14, so the first lane shows a dash and asks for 28; the
  // hour has 49 closed ones and shows numbers.
  expect(canvas.getAttribute('aria-label')).toMatch(
    /^5 min · ADX 14 — · amorçage : 28 bougies minimum\. 1 h · ADX 14 \d+(,\d)? · \+DI \d+(,\d)? \/ −DI \d+(,\d)?$/,
  );

  // Planned but without a layout: the canvas hides and the title says what the panel waits for,
  // while the panel itself stays.
  draw();
  expect([canvas.hidden, $('chart-adx-title')!.textContent]).toEqual([
    true,
    'ADX · En attente de bougies clôturées',
  ]);
  // A layout brings the canvas back.
  draw(layout);
  expect([canvas.hidden, $('chart-adx-panel')!.hidden]).toEqual([false, false]);
  // Something else was drawn in the chart's place: there was no plan.
  layer.after!(undefined, input);
  expect($('chart-adx-panel')!.hidden).toBe(true);
});
