import { expect, test, vi } from 'vitest';
import { createOneClose } from './one-close';

test('runs one close at a time and is free again after a failure', async () => {
  const closing = createOneClose();
  const changes: boolean[] = [];
  closing.onChange(() => changes.push(closing.busy()));
  const second = vi.fn(async () => 'closed');
  const first = closing.run(() => Promise.reject(new Error('lost')));
  const ignored = closing.run(second);
  await expect(first).rejects.toThrow('lost');
  expect(await ignored).toBeUndefined();
  expect(await closing.run(second)).toBe('closed');
  expect(changes).toEqual([true, false, true, false]);
});
