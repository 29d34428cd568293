/*
 * Checks the price cursor, the F and P keys and the session lines by sending real DOM events to a
 * page made from the chart's own markup. Before each test `local` gets an empty storage area;
 * `openWindow` builds a view with known measures, wires the pointer and only then restores the
 * settings. A test that needs stored values has to replace `local` before it opens the window.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createChartTools } from '../../chart/chart-tools';
import { createChartView } from '../../chart/chart-view';
import controls from '../../chart/controls/dom.html?raw';
import chartMarkup from '../../chart/dom.html?raw';
import type { Bar } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { Panel } from '../panel';
import { wireChartPointer } from './wire-chart-pointer';

let local: ReturnType<typeof createMemoryArea>;
let panel: Panel;
beforeEach(() => {
  local = createMemoryArea();
  // The spy still lets the calls through; it only records what gets registered on the document,
  // which outlives a change of `innerHTML`.
  const listen = vi.spyOn(document, 'addEventListener');
  // Else the keys of one test would reach the window of the one before.
  return () => {
    // Has to run before `mockRestore`, which drops the recorded calls.
    for (const [type, run] of listen.mock.calls) document.removeEventListener(type, run);
    listen.mockRestore();
  };
});

async function openWindow() {
  // What stands inside a `template` is inert and not found by id, so the tags are taken off and
  // their content becomes part of the page.
  document.body.innerHTML = `${chartMarkup}${controls}`.replaceAll(/<\/?template[^>]*>/g, '');
  const canvas = $<HTMLCanvasElement>('live-chart')!;
  // Fixed at the corner, so `clientX` and `clientY` are also positions on the canvas.
  canvas.style.cssText = 'position: fixed; left: 0; top: 0; width: 400px; height: 200px';
  // The browser's own method throws for a pointer id that belongs to no active pointer, as with
  // these made-up events.
  canvas.setPointerCapture = () => {};
  const view = createChartView();
  // The time of a bar is its index, so `selectedBar.time` tells which bar was hit.
  const bars = Array.from({ length: 10 }, (_, time): Bar => ({ time, o: 1, h: 2, l: 0, c: 1, v: 1 }));
  view.chartSelection(bars, '5m', undefined);
  // Ten bars on 400 px make 40 px each, and 20 points on 200 px make 0.1 point per px, counted up
  // from 100 at the bottom.
  view.place(canvas, {
    left: 0,
    right: 400,
    top: 0,
    bottom: 200,
    candleWidth: 400,
    tickSize: 0.25,
    lower: 100,
    span: 20,
    readOnly: false,
  });
  const scheduleChartRender = vi.fn();
  panel = {
    chart: { view, hook: vi.fn(), tool: createChartTools(canvas, view, scheduleChartRender) },
    settings: createSettings(local),
    scheduleChartRender,
    scheduleRender: vi.fn(),
  } as unknown as Panel;
  wireChartPointer(panel);
  // Restores after the wiring, since that is what registers the keys to be read.
  await panel.settings.restore();
  return view;
}

const point = (type: string, x: number, y: number, more: PointerEventInit = {}) =>
  $('live-chart')!.dispatchEvent(
    new PointerEvent(type, {
      clientX: x,
      clientY: y,
      isPrimary: true,
      pointerId: 1,
      pointerType: 'mouse',
      ...more,
    }),
  );

test('a mouse moves the price cursor by hovering, a finger by pressing', async () => {
  const view = await openWindow();
  point('pointermove', 100, 50);
  expect(view.cursorPrice).toBeUndefined();

  $('chart-price-cursor')!.click();
  point('pointermove', 100, 50);
  // x 100 / 40 = 2.5 falls in bar 2; y 50 lies 150 px above the bottom, so 100 + 15 = 115.
  expect([view.cursorPrice, view.selectedBar?.time]).toEqual([115, 2]);
  // A mouse with a button down is dragging, and a finger that hasn't pressed moves nothing; either
  // would give 110 here.
  point('pointermove', 100, 100, { buttons: 1 });
  const finger = { pointerType: 'touch', pointerId: 2 };
  point('pointermove', 100, 100, finger);
  expect(view.cursorPrice).toBe(115);
  point('pointerdown', 200, 100, finger);
  point('pointermove', 300, 150, finger);
  expect([view.cursorPrice, view.selectedBar?.time]).toEqual([105, 7]);
  point('pointerup', 300, 160, finger);
  point('click', 20, 20);
  // Lifting the finger at y 160 still counts: 100 + 4 = 104. The click that follows would give 118
  // on bar 0 and must not move the cursor.
  expect([view.cursorPrice, view.selectedBar?.time]).toEqual([104, 7]);
});

test('F and P switch the forecasts unless the letter is meant for something else', async () => {
  await openWindow();
  const toggles = panel.displayToggles!;
  const press = (key: string, target: Element = document.body, more: KeyboardEventInit = {}) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more }));
  // Each press up to the hidden chart has one reason to be ignored: Shift, focus in a select,
  // Ctrl, key repeat, an open modal dialog, no visible chart.
  press('F', document.body, { shiftKey: true });
  expect(toggles.chartForecastVisible).toBe(false);
  press('f', $('chart-frame')!);
  press('f', document.body, { ctrlKey: true });
  press('f', document.body, { repeat: true });
  $<HTMLDialogElement>('session-colors-dialog')!.showModal();
  press('f');
  $<HTMLDialogElement>('session-colors-dialog')!.close();
  $('live-chart')!.hidden = true;
  press('f');
  $('live-chart')!.hidden = false;
  expect(toggles.chartForecastVisible).toBe(false);

  // The journal decides until the trader does.
  panel.journalPredictionsVisible = () => true;
  expect(toggles.syncChartJournalPredictionsToggle()).toBe(true);
  press('p');
  // P turns off what is shown, and from then on this choice outweighs the journal, which still
  // answers true.
  expect(toggles.syncChartJournalPredictionsToggle()).toBe(false);
  expect($('chart-journal-predictions-toggle')!.title).toBe('Afficher la prévision du Journal (P)');
  // Saving writes both switches, also the one that wasn't touched.
  await expect
    .poll(() => local.get())
    .toEqual({ chartForecastVisible: false, chartJournalPredictionsVisible: false });
});

test('the session lines come back, older settings included', async () => {
  local = createMemoryArea({
    chartSessionSeparators: true,
    chartSessionSeparatorColor: '#FF0000',
    chartSessionSeparatorColors: { 'Pre NY': '#00ff00', 'NY Close': 'red' },
    chartSessionVerticalLines: { 'NY / London': false, 'Aussie Session': { end: false }, 'Pre NY': true },
  });
  await openWindow();
  const { colors, lines } = panel.sessionSeparators!()!;
  // An own colour wins; 'red' isn't taken and gives white; a session without an own colour gets
  // the single older one, in lower case.
  expect([colors['Pre NY'], colors['NY Close'], colors['Asia Session']]).toEqual([
    '#00ff00',
    '#ffffff',
    '#ff0000',
  ]);
  // A plain false or true sets both ends, an object only the end it names, and a session that
  // isn't stored shows neither.
  expect(['NY / London', 'Aussie Session', 'Pre NY', 'NY Close'].map(label => lines[label])).toEqual([
    { start: false, end: false },
    { start: true, end: false },
    { start: true, end: true },
    { start: false, end: false },
  ]);

  $('chart-session-separators')!.click();
  expect(panel.sessionSeparators!()).toBeUndefined();
  // One click on a box also stores the state of the volume boxes.
  await expect
    .poll(() => local.get(['chartVolume', 'chartVolumeBubbles', 'chartSessionSeparators']))
    .toEqual({
      chartVolume: false,
      chartVolumeBubbles: true,
      chartSessionSeparators: false,
    });
});
