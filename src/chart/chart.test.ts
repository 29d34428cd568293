/*
 * Draws whole charts on a recording canvas and checks the calls it logged, the returned layout and
 * what the layers were told. A shared hour of one-minute bars feeds `input`, which a test
 * overrides field by field, and `setup` builds a chart with the layers under test. Two tests leave
 * the canvas out and question the layer registry and the levels layer directly.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { minute } from '../market-time/time/clock';
import { frames } from '../market-time/time/frames';
import type { Bar, BarSeries, ChartLevel } from '../market-time/types';
import { createChart } from './chart';
import { createChartView } from './chart-view';
import { chartLayers } from './layers';
import { levelsLayer } from './layers/levels';
import { palette } from './palette';
import { recordingCanvas } from './recording-canvas.fixture';
import type { ChartInput, ChartLayer } from './types';
import { slots } from './types';

/**
 * Nine o'clock in New York, so the 09:30 opening falls on the bar with index 30.
 */
const start = Date.parse('2026-03-05T09:00-05:00');
/**
 * Prices climb from 100 to 106 and start over after seven bars, so the lows and highs stay between
 * 99 and 108. The scale tests rely on that narrow range.
 */
const bars: Bar[] = Array.from({ length: 60 }, (_, index) => {
  const price = 100 + (index % 7);
  return { time: start + index * minute, o: price, h: price + 2, l: price - 1, c: price + 1, v: 10 };
});
const source: BarSeries = { closed: bars.slice(0, -1), current: bars.at(-1), revision: 1 };
/**
 * Half a minute into the sixtieth bar, which `source` therefore carries as `current` and not among
 * the closed ones.
 */
const now = start + 59.5 * minute;

const input = (more: Partial<ChartInput> = {}): ChartInput => ({
  source,
  bars,
  unitKey: '1m',
  unit: frames.find(({ key }) => key === '1m'),
  now,
  cutoff: now,
  live: true,
  replay: false,
  last: { price: 104, time: now },
  tickSize: 0.25,
  equity: false,
  readOnly: false,
  overlays: {},
  series: new Map([['1m', source]]),
  levelSources: [],
  // Computes anew on each call, so no result is carried from one drawing to the next.
  memo: (_key, _deps, compute) => compute(),
  ...more,
});

const level = (price: number, tag: string): ChartLevel => ({
  label: tag,
  price,
  color: '#123456',
  kind: 'forecast',
});

function setup(...layers: ChartLayer[]) {
  const screen = recordingCanvas();
  const view = createChartView(() => {});
  const chart = createChart({ canvas: screen.canvas, view });
  for (const layer of layers) chart.layer(layer);
  return { ...screen, view, chart };
}

afterEach(() => vi.restoreAllMocks());

test('a layer finds its lane, its mark, its price and its paint at their places', () => {
  const after = vi.fn();
  const { chart, calls, view } = setup({
    id: 'made-up',
    order: 60,
    // The price 150 is far above the highest candle at 108; its height lies inside the plot only
    // if the layer's `prices` widen the scale.
    plan: () => ({
      marks: [{ rank: 1, line: 'under', level: level(103, 'Mien') }],
      lanes: () => [{ id: 'made-up', order: 1, height: 30 }],
      prices: [150],
      paint: [[slots.zones, ({ context }) => context.fillText('peint', 0, 0)]],
    }),
    after,
  });
  const layout = chart.draw(input())!;
  expect(after).toHaveBeenCalledWith(layout, expect.anything());
  expect(layout.laneTop('made-up')).toBe(600 - 22 - 30);
  expect(layout.y(150)).toBeGreaterThan(layout.top);
  expect(view.plot).toMatchObject({ left: 4, right: layout.right, tickSize: 0.25 });

  // A stroke is known by its colour and another call by its first argument, which puts lines and
  // texts into one list in drawing order.
  const order = calls.map(({ name, args, stroke }) => (name === 'stroke' ? stroke : args[0]));
  const places = [palette.grid, 'peint', '#123456', 'Mien'].map(thing => order.indexOf(thing));
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  // `indexOf` gives -1 for something never drawn, and a missing grid would still pass the order
  // check above.
  expect(places).not.toContain(-1);
});

test('the grid stands still while the prices move', () => {
  const { chart, calls } = setup();
  const places = Array.from({ length: 40 }, (_, step) => {
    // The highs rise by 1.25 a step, up to 48.75 in the last one, while the lows stay put, so the
    // price range grows from drawing to drawing.
    const moved = bars.map(({ h, l, ...bar }) => ({ ...bar, h: h + 21_000 + step * 1.25, l: l + 21_000 }));
    calls.length = 0;
    chart.draw(input({ bars: moved }));
    const lines = calls.filter(({ name, stroke }) => name === 'lineTo' && stroke === palette.grid);
    return lines.map(({ args }) => args[1]).join();
  });
  // Without a grid line the forty strings would be empty and equal, and the next check would prove
  // nothing.
  expect(places[0]).toMatch(/\d/);
  expect(new Set(places).size).toBe(1);
});

test('a layer that throws is missing for that frame only, and everything else stands', () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  let broken = true;
  const after = vi.fn();
  const fails = (): never => {
    throw new Error('broken');
  };
  const { chart, texts, calls } = setup(
    {
      id: 'planner',
      order: 50,
      plan: () => (broken ? fails() : { marks: [{ rank: 1, line: 'none', level: level(102, 'Revenu') }] }),
      after,
    },
    { id: 'painter', order: 51, plan: () => ({ prices: [Number.NaN], paint: [[slots.zones, fails]] }) },
    {
      id: 'sound',
      order: 52,
      plan: () => ({
        marks: [
          { rank: 1, line: 'under', level: level(Number.NaN, 'Sans prix') },
          { rank: 1, line: 'under', level: level(101, 'Sain') },
        ],
      }),
    },
  );
  expect(chart.draw(input())).toBeDefined();
  // The planner's own plan failed, so its `after` gets no layout although the chart itself was
  // drawn.
  expect(after).toHaveBeenLastCalledWith(undefined, expect.anything());
  expect(texts()).toContain('Sain');
  expect(texts()).not.toContain('Sans prix');
  // One error comes from the planner's plan and one from the painter's paint; the prices that are
  // not numbers are dropped without a report.
  expect(errors).toHaveBeenCalledTimes(2);

  broken = false;
  calls.length = 0;
  chart.draw(input());
  expect(texts()).toContain('Revenu');
  expect(after).toHaveBeenLastCalledWith(expect.objectContaining({ bars }), expect.anything());
});

test('an empty or cleared chart says so and every layer hides', () => {
  const after = vi.fn();
  const { chart, texts, canvas, view } = setup({ id: 'lane', order: 50, plan: () => undefined, after });
  expect(chart.draw(input({ bars: [] }))).toBeUndefined();
  expect(texts()).toEqual(['En attente de données']);
  expect(canvas.getAttribute('aria-label')).toBe('Graphique en attente de données');
  expect(view.plot).toBeUndefined();
  chart.draw(input());
  chart.clear();
  // The empty drawing and `clear` both call `after` without a layout, which is a layer's sign to
  // hide; only the drawing between them passes one.
  expect(after.mock.calls.map(([layout]) => Boolean(layout))).toEqual([false, true, false]);
});

test('a canvas that has become too low for a chart keeps nothing of the last one', () => {
  const { chart, canvas, calls } = setup();
  expect(chart.draw(input())).toBeDefined();
  // `clientHeight` is read-only to TypeScript, hence the assignment through `Object.assign`.
  Object.assign(canvas, { clientHeight: 150 });
  calls.length = 0;
  expect(chart.draw(input())).toBeUndefined();
  // The lone reset shows that the old picture is wiped and nothing, not even the waiting text, is
  // written in its place.
  expect(calls.map(({ name }) => name)).toEqual(['reset']);
});

test('a fact has one writer, planned before all readers', () => {
  const layers = chartLayers();
  const layer = (id: string, order: number, writes?: ChartLayer['writes']): ChartLayer => ({
    id,
    order,
    writes,
    plan: () => undefined,
  });
  layers.add(layer('focus', 20, ['focus']));
  expect(() => layers.add(layer('second', 30, ['focus']))).toThrow('written by focus');
  expect(() => layers.add(layer('late', 60, ['projection']))).toThrow('below 50');
  // This layer writes no fact and is refused as well: the orders below 50 are kept for layers that
  // write one.
  expect(() => layers.add(layer('early', 10))).toThrow('below 50');
});

test('levels know nothing that came after the bars on screen', () => {
  const names = (more: Partial<ChartInput>) =>
    levelsLayer()
      .plan(input(more), {})!
      .marks!.map(({ level: { tag, price } }) => `${tag} ${price}`);
  // The bar with index 30 opens at 100 + 30 % 7 = 102.
  expect(names({})).toEqual(['Open 09h30 102', 'Last 104']);
  const before = bars.slice(0, 30);
  const cutoff = start + 30 * minute;
  // The shown bars end with 09:29 and the cutoff is 09:30, so the opening is not known yet.
  // `source` and `series` still hold the whole hour, so the layer must not read the opening from
  // them unchecked.
  expect(names({ bars: before, endTime: before.at(-1)!.time, cutoff })).toEqual(['Last 104']);
  expect(names({ equity: true })).toContain('Open 09h30 102');
});

test('today’s price does not press the candles of another year flat', () => {
  const { chart, texts } = setup({ ...levelsLayer(), after: undefined });
  const past = input({ endTime: bars.at(-1)!.time, last: { price: 22_000, time: now } });
  const { y, top, bottom } = chart.draw(past)!;
  // Six points of a candle range of nine fill well over half the plot. If 22,000 counted for the
  // scale, they would shrink to less than a thousandth of it.
  expect(y(100) - y(106)).toBeGreaterThan((bottom - top) / 2);
  expect(texts()).toContain('Last');
});

test('a distant loss limit keeps its label and leaves the scale to the candles', () => {
  const limit: ChartLevel = { ...level(2000, 'MLL prévu'), kind: 'risk-limit' };
  const plan = () => ({ marks: [{ rank: 1, line: 'under' as const, level: limit }] });
  const { chart, texts } = setup({ id: 'loss', order: 60, plan });
  const { y, top, bottom } = chart.draw(input())!;
  // With 2000 in the scale, these six points would take about 0.3 % of the height.
  expect(y(100) - y(106)).toBeGreaterThan((bottom - top) / 2);
  expect(texts()).toContain('MLL prévu');
});

test('on a narrow chart no price stands under the banner that spans it', () => {
  const { canvas, calls } = recordingCanvas(330, 260);
  const chart = createChart({ canvas, view: createChartView(() => {}) });
  // Sixty labels from 95 to 109.75, a quarter point apart, reach above and below the candles, so
  // some would land under the banner if its `top` were ignored.
  const marks = bars.map((_, index) => ({
    rank: 1,
    line: 'under' as const,
    level: level(95 + index / 4, 'N'),
  }));
  chart.layer({ id: 'banner', order: 60, plan: () => ({ top: 58, marks }) });
  chart.draw(input());
  const heights = calls.flatMap(({ name, args }) =>
    name === 'fillText' && args[0] === 'N' ? [args[2]] : [],
  );
  // `Math.min` of an empty list is Infinity, which would pass the next check without a single
  // label drawn.
  expect(heights.length).toBeGreaterThan(5);
  expect(Math.min(...(heights as number[]))).toBeGreaterThanOrEqual(58);
});

test('a time axis names a futures day by its close', () => {
  // The bar starts at 18:00 New York time on 4 March, the evening before the day it is named
  // after.
  const day = { time: Date.parse('2026-03-04T18:00-05:00'), o: 1, h: 2, l: 1, c: 2 };
  const { chart, texts } = setup();
  chart.draw(input({ bars: [day], unitKey: '1d', unit: frames.at(-1) }));
  expect(texts()).toContain('5 mars');
  expect(texts()).not.toContain('4 mars');
});
