/*
 * Checks that the page scrolls back to the chart when its enlargement ends, and not when it
 * begins.
 */
import { expect, test } from 'vitest';
import { $ } from '../lookup';
import { showLeftChart } from './places';

test('whoever leaves the enlarged chart stands before it, not before the button that enlarged it', async () => {
  document.body.innerHTML = `
    <div id="chart-viewport"><div id="chart-only-surface"><div class="chart-canvas-viewport" style="height: 300px"></div></div></div>
    <div style="height: 5000px"></div>`;
  showLeftChart();
  const surface = $('chart-only-surface')!;
  scrollTo(0, 2500);
  surface.dataset.expanded = 'window';
  // Mutation observers report in a microtask, so one awaited promise lets the callback run before
  // the check.
  await Promise.resolve();
  expect(scrollY).toBe(2500);
  delete surface.dataset.expanded;
  await Promise.resolve();
  expect(scrollY).toBeLessThan(50);
});
