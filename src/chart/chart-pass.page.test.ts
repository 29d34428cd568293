/*
 * Runs the chart pass in a real page with the chart's own markup, a canvas of fixed size and a
 * live market of 100 five-minute candles. Each test builds a fresh chart, asks for a pass, waits
 * for animation frames and then looks at what a recording layer was given or at the page itself.
 * Because drawing is put off to a frame, an expectation placed before the wait would see the state
 * of the previous pass.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLiveState } from '../feeds/market-state';
import type { LiveMarketState } from '../feeds/types';
import { minute } from '../market-time/time/clock';
import type { Bar } from '../market-time/types';
import { $ } from '../shell/lookup';
import { createChart } from './chart';
import { type ChartPassContext, createChartPass } from './chart-pass';
import { createChartTools } from './chart-tools';
import { createChartView } from './chart-view';
import markup from './dom.html?raw';
import { createNavigation } from './history/navigation';
import { createNavigationBar } from './history/navigation-bar';
import type { ChartInput } from './types';

/**
 * Callbacks of one frame run in the order they were asked for, so a pass scheduled before this
 * call has run when the promise settles.
 */
const frame = () => new Promise(done => requestAnimationFrame(done));

let market: LiveMarketState;
beforeEach(() => {
  // The content of a `template` is not part of the document, so the tags are removed to let the
  // lookups find the elements.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  $('live-chart')!.style.cssText = 'display: block; width: 800px; height: 500px';
  market = createLiveState('zirivez');
  market.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  const start = Math.floor(Date.now() / (5 * minute)) * 5 * minute;
  // Closes rise from 100 to 199, and the last candle starts in the five minutes now running.
  const bars = Array.from({ length: 100 }, (_, index): Bar => {
    const c = 100 + index;
    return { time: start - (99 - index) * 5 * minute, o: c - 1, h: c + 1, l: c - 2, c, v: 1 };
  });
  const series = market.series.get('5m')!;
  // `pop` has to come first: it takes the newest candle out as the forming one and leaves 99
  // closed candles in the same array.
  series.current = bars.pop();
  series.closed = bars;
  market.last = { price: 199, time: Date.now() };
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Wires the chart as a page would, with stubs for what lies outside it. The returned `inputs` grow
 * by one whenever a pass reaches the layers, so their length counts the drawn passes.
 */
function build(loadArchive: (key: string) => void = () => {}) {
  const canvas = $<HTMLCanvasElement>('live-chart')!;
  const view = createChartView();
  const chart = createChart({ canvas, view });
  const inputs: ChartInput[] = [];
  chart.layer({ id: 'seen', order: 60, plan: input => void inputs.push(input) });
  // `pass` is declared further down; this works because the callback runs only after `build` has
  // set it.
  const navigation = createNavigation(() => pass.scheduleChartRender());
  const context: ChartPassContext = {
    chart,
    market: () => market,
    unitKey: () => '5m',
    barCount: () => 60,
    overlays: () => ({}),
    volume: () => false,
    renderChartHistory: createNavigationBar({
      navigation,
      loadArchive,
      recenterLadder: () => {},
      relayHistory: () => undefined,
      earnings: () => undefined,
    }),
  };
  const pass = createChartPass(context);
  return { pass, chart, view, canvas, navigation, inputs };
}

test('many requests make one pass, and one made inside a pass makes one more', async () => {
  const { pass, inputs } = build();
  let again = true;
  // The flag falls after the first run, otherwise each pass would ask for another one without end.
  pass.hook('after', () => {
    if (again) pass.scheduleChartRender();
    again = false;
  });
  for (let request = 0; request < 10; request++) pass.scheduleChartRender();
  await frame();
  expect(inputs).toHaveLength(1);
  // The second of these two waits would reveal a third pass that nobody asked for.
  await frame();
  await frame();
  expect(inputs).toHaveLength(2);
});

test('a feature that fails is missing, the candles and the others stay', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { pass, inputs, view } = build();
  const after = vi.fn();
  pass.source(10, () => {
    throw new Error('no archive');
  });
  // Still receives the market's source although the step before it threw. Its 20 closed candles
  // and the forming one make the 21 expected below.
  pass.source(20, source => ({ ...source, closed: source.closed.slice(-20) }));
  pass.hook('lines', () => {
    throw new Error('no orders');
  });
  pass.hook('after', after);
  for (let pass_ = 0; pass_ < 3; pass_++) {
    pass.scheduleChartRender();
    await frame();
  }
  expect(inputs.at(-1)!.bars).toHaveLength(21);
  expect(view.plot).toBeDefined();
  expect(after).toHaveBeenCalledTimes(3);
  // Three passes with two failing features leave two messages: a failure is logged once, not again
  // at each pass.
  expect(log).toHaveBeenCalledTimes(2);
});

test('a scene takes the chart’s place and every layer hides', async () => {
  const { pass, chart, inputs } = build();
  const layouts: boolean[] = [];
  chart.layer({
    id: 'lane',
    order: 70,
    plan: () => undefined,
    after: layout => layouts.push(Boolean(layout)),
  });
  let isTaken = false;
  pass.scene(() => isTaken);
  pass.scheduleChartRender();
  await frame();
  isTaken = true;
  pass.scheduleChartRender();
  await frame();
  // In the second pass the layer is called without a layout, which tells it to hide, and no new
  // input is planned.
  expect(layouts).toEqual([true, false]);
  expect(inputs).toHaveLength(1);
});

test('the trader moves back in time and returns to the last candle', async () => {
  const archive = vi.fn();
  const { pass, inputs, navigation } = build(archive);
  pass.scheduleChartRender();
  await frame();
  const slider = $<HTMLInputElement>('chart-history')!;
  // The slider counts candles from 0, so 99 is the last of the 100.
  expect([slider.value, slider.max]).toEqual(['99', '99']);
  expect($('chart-last-time')!.textContent).toMatch(/ NY$/);

  slider.value = '70';
  // Setting `value` from code fires no event, so the test sends the one that a trader's drag would
  // cause.
  slider.dispatchEvent(new Event('input'));
  await frame();
  const shown = market.series.get('5m')!.closed[70];
  // Looking back, the chart may know the market up to the end of the last shown candle, not merely
  // its start.
  expect(inputs.at(-1)).toMatchObject({ endTime: shown.time, cutoff: shown.time + 5 * minute });
  expect(inputs.at(-1)!.bars.at(-1)).toBe(shown);
  expect($('chart-history-status')!.textContent).toMatch(/^Affichage jusqu’au .* NY$/);

  $('chart-history-live')!.click();
  await frame();
  expect(inputs.at(-1)!.bars.at(-1)).toBe(market.series.get('5m')!.current);
  expect($('chart-history-status')!.hidden).toBe(true);
  expect(navigation.chartEndTime).toBeUndefined();

  $('chart-history-max')!.click();
  expect(archive).toHaveBeenCalledWith('5m');
  expect($('chart-history-older')!.hidden).toBe(true);
  expect($('chart-history-next')!.hidden).toBe(true);
});

test('a click selects a candle unless a tool wants it', async () => {
  const { pass, canvas, view } = build();
  const addTool = createChartTools(canvas, view, pass.scheduleChartRender);
  pass.scheduleChartRender();
  await frame();
  const box = canvas.getBoundingClientRect();
  // One set of options serves both event types; `MouseEvent` ignores the pointer fields.
  const at = { clientX: box.left + 100, clientY: box.top + 100, isPrimary: true, pointerId: 1 };
  const click = () => canvas.dispatchEvent(new MouseEvent('click', at));
  click();
  const first = view.selectedBar;
  expect(first).toBeDefined();
  click();
  // A second click on the same candle takes the selection back.
  expect(view.selectedBar).toBeUndefined();

  const drag = { move: vi.fn(), end: vi.fn(), swallowsClick: true };
  // The browser refuses to capture a pointer that exists only in made-up events, so the call is
  // replaced.
  vi.spyOn(canvas, 'setPointerCapture').mockImplementation(() => {});
  addTool(20, { press: () => drag });
  for (const type of ['pointerdown', 'pointermove', 'pointerup'])
    canvas.dispatchEvent(new PointerEvent(type, at));
  // Follows the drag as a browser's own click would, and is swallowed by it. Only this one is: the
  // next click selects the candle again.
  click();
  expect(drag.move).toHaveBeenCalledTimes(1);
  expect(drag.end).toHaveBeenCalledTimes(1);
  expect(view.selectedBar).toBeUndefined();
  click();
  expect(view.selectedBar).toBe(first);
});
