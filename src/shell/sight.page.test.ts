/*
 * Runs the turns against real layout: the 5000px spacer is meant to keep `far` beyond the 150px
 * margin. The observer reports asynchronously, so the test waits for `entered` before it relies on
 * what is in sight.
 */
import { expect, test, vi } from 'vitest';
import { createTurns } from './sight';

test('what is in sight is always due, the rest once, and again when it comes into sight', async () => {
  document.body.innerHTML = '<p id="near">a</p><div style="height: 5000px"></div><p id="far">b</p>';
  const [near, far] = document.querySelectorAll('p');
  const entered = vi.fn();
  const turns = createTurns(entered);
  const due = () => [turns.isDue(near), turns.isDue(far)];
  expect(due()).toEqual([true, true]);
  await vi.waitFor(() => expect(entered).toHaveBeenCalled());
  expect(due()).toEqual([true, false]);
  // Another market is shown.
  turns.restart();
  // The first pass uses up the turn that `restart` set to 0; `far` then waits 5 to 15 seconds
  // again.
  expect([due(), due()]).toEqual([
    [true, true],
    [true, false],
  ]);
  entered.mockClear();
  far.scrollIntoView();
  await vi.waitFor(() => expect(entered).toHaveBeenCalled());
  expect(turns.isDue(far)).toBe(true);
});
