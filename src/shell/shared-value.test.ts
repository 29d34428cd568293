/*
 * Drives `createSharedValue` directly through simultaneous changes, a failed write and a page that
 * ends. The cases turn on its two layers: what was last known to be stored, and the updates still
 * unwritten, which show in `value` at once but reach the storage one after another.
 */
import { expect, test, vi } from 'vitest';
import { createSharedValue } from './shared-value';
import { createMemoryArea } from './storage/memory-area.fixture';

const parse = (stored: unknown) => (stored as Record<string, number> | undefined) ?? {};
/**
 * Makes a new record instead of altering the old one, because `store` tells by identity whether
 * there is anything to write.
 */
const set = (name: string, value: number) => (all: Record<string, number>) => ({ ...all, [name]: value });

test('windows that change a value at the same time lose nothing and end up with the same', async () => {
  const area = createMemoryArea({ votes: { old: 1 } });
  const windows = Array.from({ length: 3 }, () => createSharedValue(area, 'votes', parse, () => {}));
  await Promise.all(windows.map(window => window.load()));
  for (const [i, window] of windows.entries())
    for (let round = 0; round < 5; round++) window.change(set(`w${i}`, round));
  // Nothing has been awaited since the changes, so the window shows just its own updates over what
  // it loaded.
  expect(windows[0].value).toEqual({ old: 1, w0: 4 });

  const all = { old: 1, w0: 4, w1: 4, w2: 4 };
  await vi.waitFor(() => expect(windows.map(({ value }) => value)).toEqual([all, all, all]));
  expect(await area.get('votes')).toEqual({ votes: all });
});

test('a change that cannot be written stays in its window, and the next one is written', async () => {
  const area = createMemoryArea();
  const write = vi.spyOn(area, 'set').mockRejectedValueOnce(new Error('full'));
  const shared = createSharedValue(area, 'votes', parse, () => {});
  shared.change(set('a', 1));
  await vi.waitFor(() => expect(write).toHaveBeenCalled());
  // An update that gives back its argument writes nothing, so `set` is called twice in all: for
  // the failed 'a' and for 'b'.
  shared.change(all => all);
  shared.change(set('b', 2));
  await vi.waitFor(async () => expect(await area.get('votes')).toHaveProperty('votes.b', 2));
  expect(write).toHaveBeenCalledTimes(2);
});

test('a change that still waits for its turn when the page ends is stored, unless that would hide what was never read', async () => {
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  const area = createMemoryArea({ votes: { old: 1 } });
  const [read, unread] = [1, 2].map(() => createSharedValue(area, 'votes', parse, () => {}));
  vi.unstubAllGlobals();
  await read.load();
  // Both changes now hang in the read before their write, and only the `pagehide` listeners can
  // still store something.
  vi.spyOn(area, 'get').mockReturnValue(new Promise(() => {}));
  const write = vi.spyOn(area, 'set');
  for (const one of [read, unread]) one.change(set('a', 1));
  page.dispatchEvent(new Event('pagehide'));
  // The unread window holds only `{ a: 1 }`, which would have wiped out `old`, so it stays silent.
  expect(write.mock.calls).toEqual([[{ votes: { old: 1, a: 1 } }]]);
});
