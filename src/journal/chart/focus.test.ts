/*
 * Drives the chart focus through its public methods, with spies in place of the calls that move or
 * redraw the chart. The cases cover which tool's offer wins, when the chart is led back to its
 * live end, what remains in history and what hidden forecasts take away.
 */
import { expect, test, vi } from 'vitest';
import type { VisualCue } from '../types';
import { createChartFocus, type FocusTool } from './focus';

/**
 * Each call builds a focus with its own offers and spies, so no case sees another's state. `shown`
 * makes a fresh live choice at time 1000.
 */
function setup(forecasts = true) {
  const toLive = vi.fn();
  const requestChart = vi.fn();
  const focus = createChartFocus({ forecastsVisible: () => forecasts, toLive, requestChart });
  const shown = () => focus.choose(1000, true).cue?.title;
  return { focus, toLive, requestChart, shown };
}

// The trade idea holds the chart first, so a journal cue must be revealed or claim the chart to
// win. `SMA 20` claims it because `fitLevels` goes with a label that names an average; `POC` has
// the flag but no such label.
test.each<[string, VisualCue, boolean, string]>([
  ['a plain one leaves the chart to a trade idea', { title: 'RSI' }, false, 'idée'],
  ['a revealed one takes it', { title: 'RSI' }, true, 'RSI'],
  [
    'named averages must be seen',
    { title: 'SMA', fitLevels: true, lines: [{ price: 1, label: 'SMA 20' }] },
    false,
    'SMA',
  ],
  [
    'other levels needn’t',
    { title: 'POC', fitLevels: true, lines: [{ price: 1, label: 'POC' }] },
    false,
    'idée',
  ],
  ['a step of a forecast takes it', { title: 'POT', forecastKind: 'pot' }, false, 'POT'],
])('the journal’s focus: %s', (_, cue, reveal, title) => {
  const { focus, shown } = setup();
  focus.offer('trade', { title: 'idée' }, true);
  focus.offer('journal', cue, reveal);
  expect(shown()).toBe(title);
  // Once the journal withdraws, the choice falls back to the trade idea even if the journal was
  // the chosen tool.
  focus.offer('journal', undefined);
  expect(shown()).toBe('idée');
});

test('only what is revealed, or the next step of a forecast, leads back to the live end', () => {
  const { focus, toLive, requestChart } = setup();
  // The pair holds running totals of both spies, not the calls of one offer.
  const calls = (tool: FocusTool, cue: VisualCue, reveal?: boolean) => {
    focus.offer(tool, cue, reveal);
    return [toLive.mock.calls.length, requestChart.mock.calls.length];
  };
  const rsi = { title: 'RSI' };
  expect(calls('journal', rsi)).toEqual([0, 1]);
  // Offering the very same object again without `reveal` does nothing, which is why `rsi` is kept
  // in a constant.
  expect(calls('journal', rsi)).toEqual([0, 1]);
  expect(calls('journal', rsi, true)).toEqual([1, 2]);
  expect(calls('journal', { forecastKind: 'pot', frame: '5m' })).toEqual([2, 3]);
  // This cue is a new object with the same kind and frame: the chart is redrawn but not moved.
  expect(calls('journal', { forecastKind: 'pot', frame: '5m' })).toEqual([2, 4]);
  expect(calls('proposal', { title: 'Long' })).toEqual([2, 5]);
});

test('in history only opened reasons are shown, and none from later', () => {
  const { focus } = setup();
  focus.offer('journal', { title: 'RSI', layers: [{ title: 'Zone' }] });
  focus.addLayers('log', () => ({ asOf: 900, layers: [{ title: 'Raison' }] }));
  focus.addLayers('live', () => ({ asOf: 900, live: true, layers: [{ title: 'Choix' }] }));
  const titles = (now: number, live: boolean) => {
    const { live: layers, reasons } = focus.choose(now, live);
    return [...layers, ...reasons].map(({ title }) => title);
  };
  // All readings date from 900, so both reasons are known at 1000. History then drops the live
  // focus, its layers and the reason marked `live`; at 800 even the log's reason is still to come.
  expect(titles(1000, true)).toEqual(['RSI', 'Zone', 'Raison', 'Choix']);
  expect(titles(1000, false)).toEqual(['Raison']);
  expect(titles(800, false)).toEqual([]);
});

test('hidden forecasts hide their focus and no other; reasons join all but forecasts', () => {
  const { focus, shown } = setup(false);
  focus.merge(cue => cue && { ...cue, title: `${cue.title} et raisons` });
  // Merging comes before the forecast check. The longer title no longer equals that of the notice,
  // so this cue stays visible although forecasts are hidden.
  focus.offer('journal', { title: 'Prévision indisponible' });
  expect(shown()).toBe('Prévision indisponible et raisons');
  // A cue with a forecast kind skips the mergers and is then hidden, with no fallback to another
  // offer.
  focus.offer('journal', { title: 'POT', forecastKind: 'pot' });
  expect(shown()).toBeUndefined();
  focus.offer('journal', { title: 'RSI' });
  expect(shown()).toBe('RSI et raisons');
});
