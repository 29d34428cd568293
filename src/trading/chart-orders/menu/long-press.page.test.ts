/*
 * Keeps the page busy beyond the hold time to prove that a move heard late still cancels the
 * press, and that a finger at rest then fires it.
 */
import { expect, test, vi } from 'vitest';
import { onLongPress } from './long-press';

const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

test('a finger that moves while the page is busy doesn’t rest', async () => {
  const run = vi.fn();
  const element = document.createElement('div');
  onLongPress(element, run);
  const touch = (type: string, clientY: number) =>
    element.dispatchEvent(new PointerEvent(type, { pointerType: 'touch', isPrimary: true, clientY }));

  touch('pointerdown', 0);
  // 800 ms outlast the hold of 600, so the first timer is overdue when the loop ends.
  const end = performance.now() + 800;
  while (performance.now() < end);
  // The browser tells of a move with the next frame.
  await pause(0);
  touch('pointermove', 40);
  await pause(300);
  expect(run).not.toHaveBeenCalled();

  touch('pointerdown', 0);
  await vi.waitFor(() => expect(run).toHaveBeenCalled());
});
