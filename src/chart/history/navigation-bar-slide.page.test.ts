/*
 * Sends real touch events to a slider in a scrollable page and checks what `onSlide` tells. The
 * browser itself must decide whether a gesture moves the slider or scrolls, which made-up pointer
 * events would not show. Each case gives the finger's way in pixels and the value expected, or
 * `undefined` where the page scrolls.
 */
import { expect, test, vi } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { onSlide } from './navigation-bar-slide';

test.each([
  ['slides along it', 60, 4, 83],
  ['taps it', 0, 0, 50],
  ['taps it and wobbles along it', 1, 0, 50],
  ['taps it and wobbles across it', 0, 1, 50],
  // Last: the page goes on rolling for a moment.
  ['scrolls the page', 4, -90, undefined],
])('a finger that %s', async (_case, right, down, told) => {
  await page.viewport(300, 400);
  document.body.innerHTML = `<div style="height: 1200px; padding: 200px 50px">
    <input type="range" value="5" style="width: 200px; height: 44px; margin: 0"></div>`;
  scrollTo(0, 0);
  const slider = document.querySelector('input')!;
  const run = vi.fn();
  onSlide(slider, run);
  const frame = window.frameElement!.getBoundingClientRect();
  const { left, top } = slider.getBoundingClientRect();
  // The protocol counts from the outer page, while the slider is measured inside a frame that may
  // be drawn scaled, hence the offset and the factor.
  const scale = frame.width / innerWidth;
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...parts: number[]) =>
    cdp().send('Input.dispatchTouchEvent', {
      type,
      touchPoints: parts.map(part => ({
        x: frame.x + (left + 100 + right * part) * scale,
        y: frame.y + (top + 22 + down * part) * scale,
      })),
    });
  await touch('touchStart', 0);
  // Several moves, as from a real finger. A plain tap sends none.
  if (right || down) for (const part of [0.3, 0.6, 1]) await touch('touchMove', part);
  await touch('touchEnd');
  await new Promise(done => setTimeout(done, 400));
  expect(run.mock.lastCall?.[0]).toBe(told);
  // After a scroll the slider must be back at its first value, 5.
  expect(slider.valueAsNumber).toBe(told ?? 5);
  expect(scrollY > 0).toBe(told === undefined);
});
