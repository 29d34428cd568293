/*
 * Checks that closes exclude each other, but only until one ends, three seconds pass or the
 * chart's account changes.
 */
import { expect, test, vi } from 'vitest';
import { createOneClose } from './one-close';

test('runs one close at a time and is free again after a failure', async () => {
  const closing = createOneClose(() => 1);
  const changes: boolean[] = [];
  closing.onChange(() => changes.push(closing.busy()));
  const second = vi.fn(async () => 'closed');
  const first = closing.run(() => Promise.reject(new Error('lost')));
  const ignored = closing.run(second);
  await expect(first).rejects.toThrow('lost');
  expect(await ignored).toBeUndefined();
  expect(await closing.run(second)).toBe('closed');
  // The ignored call leaves no trace: the two pairs belong to the failed close and the one after
  // it.
  expect(changes).toEqual([true, false, true, false]);
});

test('a close that hangs doesn’t keep the next one back for long', async () => {
  vi.useFakeTimers();
  let account = 1;
  const closing = createOneClose(() => account);
  void closing.run(() => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(2000);
  expect(await closing.run(async () => 'closed')).toBeUndefined();
  // Completes the 3000 ms of the hold, though the first close never settles.
  await vi.advanceTimersByTimeAsync(1000);
  expect(await closing.run(async () => 'closed')).toBe('closed');
  void closing.run(() => new Promise(() => {}));
  // A hold counts for its own account only, so the other account can close at once.
  account = 2;
  expect(await closing.run(async () => 'closed')).toBe('closed');
  vi.useRealTimers();
});
