/*
 * Drives the chart's two expanded modes by clicking their buttons on a small page, with the
 * platform's full screen played by spies. A request or an exit sets `full` and dispatches
 * `fullscreenchange`, and the listener in the viewport turns that event into a mode. Setting
 * `refused` makes requests fail instead. The tests then read the modes, the place of the moved
 * controls, the focus and the scroll position.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { type ChartViewport, createChartViewport } from './viewport';

let full: Element | null;
let refused: boolean;
let viewport: ChartViewport;
const surfaceChanged = vi.fn();

/**
 * A timer runs after the pending promise steps, so the click's toggle has ended by then. Until it
 * has, the viewport ignores further clicks.
 */
const settle = () => new Promise(done => setTimeout(done));
const switchTo = async (element: Element | null) => {
  full = element;
  document.dispatchEvent(new Event('fullscreenchange'));
};
const press = async (id: string) => {
  $(id)!.click();
  await settle();
};
/**
 * The chart area comes first, the chart alone second; undefined means not expanded.
 */
const modes = () => ['chart-viewport', 'chart-only-surface'].map(id => $(id)!.dataset.expanded);

beforeEach(() => {
  document.body.innerHTML = `
    <header id="top-bar"></header><div id="page-floats"></div>
    <section id="chart-viewport">
      <label id="chart-frame-field"></label><label id="chart-bar-count-field"></label><button id="open-dom"></button>
      <button id="chart-fullscreen"></button><button id="chart-fullscreen-page"></button>
      <div id="chart-bias-column"></div>
      <div id="chart-only-surface">
        <div id="chart-only-toolbar" hidden><div id="chart-only-controls"></div><button id="chart-only-exit"></button></div>
        <canvas></canvas><div id="chart-position-controls"></div><p id="chart-history-status"></p>
      </div>
      <div id="chart-right-tools" style="height: 50px; overflow: auto"><div style="height: 500px"></div></div>
      <div id="replay-controls"></div><p id="replay-quote"></p>
    </section>`;
  full = null;
  refused = false;
  vi.spyOn(document, 'fullscreenElement', 'get').mockImplementation(() => full);
  vi.spyOn(document, 'fullscreenEnabled', 'get').mockReturnValue(true);
  vi.spyOn(document, 'exitFullscreen').mockImplementation(() => switchTo(null));
  // A plain function, since `this` is the element that asks. The refusal comes before any change
  // event, so only the viewport's catch can answer it.
  vi.spyOn(Element.prototype, 'requestFullscreen').mockImplementation(async function (this: Element) {
    if (refused) throw new TypeError('refused');
    await switchTo(this);
  });
  // One mock serves all tests, so earlier calls are dropped.
  surfaceChanged.mockClear();
  viewport = createChartViewport({ surfaceChanged, layoutChanged() {} });
});
afterEach(() => vi.restoreAllMocks());

test('the chart alone takes its controls along and gives each back to its place', async () => {
  const before = $('chart-viewport')!.innerHTML;
  $('chart-right-tools')!.scrollTop = 120;
  await press('chart-fullscreen');
  expect(modes()).toEqual([undefined, 'screen']);
  expect(surfaceChanged).toHaveBeenLastCalledWith($('chart-only-surface'));
  // The floats stand before the right tools because the mode is set, which appends them, before
  // the controls are gathered. The canvas has no id and is not listed.
  expect([...$('chart-only-surface')!.querySelectorAll('[id]')].map(({ id }) => id)).toEqual([
    'top-bar',
    'chart-only-toolbar',
    'chart-only-controls',
    'chart-frame-field',
    'chart-bar-count-field',
    'open-dom',
    'chart-position-controls',
    'chart-only-exit',
    'replay-controls',
    'chart-bias-column',
    'chart-history-status',
    'page-floats',
    'chart-right-tools',
  ]);
  expect($('chart-right-tools')!.scrollTop).toBe(120);
  expect(document.activeElement).toBe($('chart-only-exit'));

  await press('chart-only-exit');
  // The markup has no `aria-pressed`, but leaving writes "false"; it would spoil the comparison.
  $('chart-fullscreen')!.removeAttribute('aria-pressed');
  expect($('chart-viewport')!.innerHTML).toBe(before);
  expect($('chart-right-tools')!.scrollTop).toBe(120);
  expect(document.activeElement).toBe($('chart-fullscreen'));
});

test('the chart fills the window inside a full-screen page, and both end with that', async () => {
  await press('chart-fullscreen-page');
  await press('chart-fullscreen');
  // The page already holds the full screen, so the chart can only take the window.
  expect(modes()).toEqual(['screen', 'window']);
  await switchTo(null);
  expect(modes()).toEqual([undefined, undefined]);
  expect($('chart-fullscreen-page')!.textContent).toBe('Page plein écran');
});

test('a refused full screen fills the window until it is left, the innermost first', async () => {
  refused = true;
  await press('chart-fullscreen-page');
  await press('chart-fullscreen');
  expect(modes()).toEqual(['window', 'window']);
  expect($('chart-fullscreen-page')!.textContent).toBe('Quitter la page plein écran');
  // Leaving window mode happens within the click, before any await, so the second call already
  // finds nothing to leave.
  expect([viewport.leaveSurface(), viewport.leaveSurface()]).toEqual([true, false]);
  expect(modes()).toEqual(['window', undefined]);
  expect([viewport.leaveViewport(), viewport.leaveViewport()]).toEqual([true, false]);
});

test('the top bar stands in whatever fills the screen, and comes back', async () => {
  const homes = [];
  for (const id of [
    'chart-fullscreen-page',
    'chart-fullscreen',
    'chart-only-exit',
    'chart-fullscreen-page',
  ]) {
    await press(id);
    homes.push($('top-bar')!.parentElement!.id);
  }
  // The surface goes before the chart area as the bar's home; at the end it is back in the body,
  // whose id is empty.
  expect(homes).toEqual(['chart-viewport', 'chart-only-surface', 'chart-viewport', '']);
});
