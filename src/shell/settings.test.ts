/*
 * Opens windows, each with a `createSettings` of its own over one memory area, and checks what
 * they and the storage hold after a save. A save counts at once in its own window, is written in
 * its turn, and reaches the others through the area's change event, so the checks on other windows
 * have to wait. The last two cases make single methods of the area fail or hang.
 */
import { expect, test, vi } from 'vitest';
import { createSettings, type StoredSettings } from './settings';
import { createMemoryArea } from './storage/memory-area.fixture';
import { withField, withFields, withRows } from './values/changes';

/** A window with one feature that goes by what is stored under `keys`. */
async function openWindow(area: ReturnType<typeof createMemoryArea>, keys: string[]) {
  const settings = createSettings(area);
  const window = { settings, has: {} as StoredSettings, followed: 0 };
  settings.add({
    name: 'feature',
    keys,
    restore: stored => void (window.has = stored),
    follow(stored) {
      window.has = stored;
      // Counts only changes taken over from elsewhere; `restore` fills `has` without counting.
      window.followed++;
    },
  });
  await settings.restore();
  return window;
}

test('two windows that change different parts of a record, and rows of a list, end up with both', async () => {
  const area = createMemoryArea({ units: { '1m': ['SMA'], old: 1 }, favorites: ['NQ', 'ES'] });
  const [a, b] = [
    await openWindow(area, ['units', 'favorites']),
    await openWindow(area, ['units', 'favorites']),
  ];
  // Neither window waits for its save, so both start from the same state. Each function runs again
  // over what is stored when its turn comes, which is why 'EMA' and '5m' both survive.
  a.settings.save({ units: withFields({ '5m': ['ADX'] }), favorites: withRows({ added: ['MNQ'] }) });
  b.settings.save({
    units: withField('1m', list => [...(list as string[]), 'EMA']),
    favorites: withRows({ removed: ['ES'] }),
  });
  b.settings.save({ units: withFields({ old: undefined }) });

  const both = { units: { '1m': ['SMA', 'EMA'], '5m': ['ADX'] }, favorites: ['NQ', 'MNQ'] };
  await vi.waitFor(() => expect([a.has, b.has]).toEqual([both, both]));
  expect(await area.get(null)).toEqual(both);
  expect((await openWindow(area, ['units', 'favorites'])).has).toEqual(both);
});

test('a window hears of the choices of others, never of its own, and keeps the newest of one value', async () => {
  const area = createMemoryArea({ unit: '1m' });
  const [a, b] = [await openWindow(area, ['unit']), await openWindow(area, ['unit'])];
  for (const unit of ['5m', '15m', '1h']) a.settings.save({ unit });
  await vi.waitFor(() => expect(b.has).toEqual({ unit: '1h' }));
  // `hear` passes over the key that is being saved, and the later read of the window's own write
  // finds the value already known.
  expect(a.followed).toBe(0);
});

test('a choice that can’t be stored holds in its window, which learns of it', async () => {
  const area = createMemoryArea();
  const { settings } = await openWindow(area, ['unit']);
  vi.spyOn(area, 'set').mockRejectedValueOnce(new Error('full'));
  // A failed write resolves to false instead of rejecting, and doesn't block the next one.
  expect([await settings.save({ unit: '5m' }), await settings.save({ unit: '1h' })]).toEqual([false, true]);
});

test('a choice whose window closes at once is stored', async () => {
  const page = new EventTarget();
  // The `pagehide` listener is added when a key is first used, so the stub is needed only while
  // the window opens.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  const area = createMemoryArea({ units: { old: 1 } });
  const { settings } = await openWindow(area, ['units']);
  vi.unstubAllGlobals();
  // The write reads the storage first, so a read that never ends holds it back and leaves the
  // storing to `pagehide`.
  vi.spyOn(area, 'get').mockReturnValue(new Promise(() => {}));
  settings.save({ units: withFields({ '5m': 2 }) });
  page.dispatchEvent(new Event('pagehide'));
  vi.mocked(area.get).mockRestore();
  expect(await area.get('units')).toEqual({ units: { old: 1, '5m': 2 } });
});
