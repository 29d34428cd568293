/*
 * Drives the display switches through real key events on the document and checks which settings
 * reach the storage callback.
 */
import { expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { setupDisplayToggles } from './display-toggles';

test('F and P work only while the chart can be seen', () => {
  document.body.innerHTML = `<div><canvas id="live-chart"></canvas></div>
    <button id="chart-forecast-toggle"></button><button id="chart-journal-predictions-toggle"></button>`;
  const save = vi.fn();
  const redraw = { requestChart() {}, requestPanel() {} };
  setupDisplayToggles({ journalPredictions: () => true, save, ...redraw });
  // Has to bubble: the shortcut listener sits on the document, above the body.
  const press = (key: string) =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  const chart = $('live-chart')!.parentElement!;
  // Hides the parent only; the canvas then fails `checkVisibility()` too.
  chart.style.display = 'none';
  press('f');
  press('P');
  expect(save).not.toHaveBeenCalled();
  chart.style.display = '';
  press('f');
  press('P');
  // Both start shown, so one press each stores false.
  expect(save.mock.calls).toEqual([
    [{ chartForecastVisible: false }],
    [{ chartJournalPredictionsVisible: false }],
  ]);
});
