/*
 * Opens several keys over the same storage area to play successive windows, and checks what a
 * later one can read after a key was taken, kept or dropped.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createFxMacroKey } from './key';

// The encrypted copy is not held in the memory area, so a fresh area alone would not keep one
// test's key from the next.
afterEach(() => createFxMacroKey(createMemoryArea(), () => {}).forget());

test('a remembered key is there for the next window, encrypted, until it is forgotten', async () => {
  const area = createMemoryArea({ fxMacroCredentialsV1: { apiKey: 'ancienne' } });
  const restored = vi.fn();
  const first = createFxMacroKey(area, restored);
  expect(await first.read()).toBe('ancienne');
  expect(restored).toHaveBeenCalledOnce();

  expect(await first.take(' neuve ', true)).toBe(true);
  expect(await area.get()).toEqual({ fxMacroCredentialsV1: {} });
  const second = createFxMacroKey(area, () => {});
  expect(await second.read()).toBe('neuve');
  // Nothing typed keeps the present key in this window, while the unticked choice clears the
  // device, so the next window finds none.
  await second.take('', false);
  expect(await second.read()).toBe('neuve');
  expect(await createFxMacroKey(area, () => {}).read()).toBe('');
});

test('a remembered key doesn’t take the place of one that the trader is typing', async () => {
  await createFxMacroKey(createMemoryArea(), () => {}).take('ancienne', true);
  const restored = vi.fn();
  const key = createFxMacroKey(createMemoryArea(), restored);
  // This runs before the pending read of the remembered key can finish, which is what makes that
  // key come too late.
  key.edited();
  expect(await key.read()).toBe('');
  expect(restored).not.toHaveBeenCalled();
});
