import { openDB } from 'idb';
import { eventListeners } from '../../src/shell/android/storage';
import type { ExtensionHost, StorageArea, StorageChanges } from '../../src/shell/host';
import { answerRequest } from '../../src/shell/storage/storage-request';
import { sortedJson } from '../../src/shell/values/same-json';

type Area = 'local' | 'session';

/** The JSON text of a key; nothing for one that is absent. */
type Entry = [key: string, text: string | undefined];

const parse = (text: string | undefined) => (text === undefined ? undefined : JSON.parse(text));

/** As the browser keeps a value: fields sorted, without those whose number isn't finite, and a date as an empty record. */
function storedText(value: unknown): string | undefined {
  const text = JSON.stringify(value, function (this: Record<string, unknown>, key, part) {
    if (this[key] instanceof Date) return {};
    return typeof part === 'number' && !Number.isFinite(part) ? undefined : part;
  });
  return sortedJson(parse(text));
}

/** The extension's storage, whose changes reach all windows. It lies in a database: the real one has no limit either. */
export function createStorage(): ExtensionHost['storage'] {
  const opened = openDB<Record<Area, { key: string; value: string }>>('desk-storage', 1, {
    upgrade(created) {
      created.createObjectStore('local');
      created.createObjectStore('session');
    },
    // The switch at `/desk` has erased the installation.
    terminated: () => location.reload(),
  });
  const changed = eventListeners<[StorageChanges, Area]>();
  const areas = { local: eventListeners<[StorageChanges]>(), session: eventListeners<[StorageChanges]>() };
  const windows = new BroadcastChannel('desk-storage');

  function tell(area: Area, changes: StorageChanges): void {
    areas[area].tell(changes);
    changed.tell(changes, area);
  }
  windows.addEventListener('message', ({ data }) => tell(data.area, data.changes));

  async function write(area: Area, entries: Entry[] | 'clear'): Promise<void> {
    const transaction = (await opened).transaction(area, 'readwrite', { durability: 'relaxed' });
    const { store, done } = transaction;
    const written =
      entries === 'clear' ? (await store.getAllKeys()).map((key): Entry => [key, undefined]) : entries;
    const changes: StorageChanges = {};
    const writes = written.map(async ([key, text]) => {
      // Asked together, so that nothing is left to ask.
      const [before] = await Promise.all([
        store.get(key),
        text === undefined ? store.delete(key) : store.put(text, key),
      ]);
      if (before === text) return;
      changes[key] = {
        ...(before !== undefined && { oldValue: parse(before) }),
        ...(text !== undefined && { newValue: parse(text) }),
      };
    });
    // The browser keeps what a page wrote right before it closed. A page that is closing gets no turn to end this.
    transaction.commit();
    await Promise.all([...writes, done]);
    if (!Object.keys(changes).length) return;
    windows.postMessage({ area, changes });
    tell(area, changes);
  }

  const createArea = (area: Area): StorageArea => ({
    async get(request) {
      const { store } = (await opened).transaction(area);
      const asked = typeof request === 'string' ? [request] : (request ?? (await store.getAllKeys()));
      const keys = Array.isArray(asked) ? asked : Object.keys(asked);
      const texts = await Promise.all(keys.map(key => store.get(key)));
      return answerRequest(
        request,
        () => keys,
        key => parse(texts[keys.indexOf(key)]),
      );
    },
    async set(values) {
      const given = Object.entries(values).map(([key, value]): Entry => [key, storedText(value)]);
      await write(
        area,
        given.filter(([, text]) => text !== undefined),
      );
    },
    remove: gone =>
      write(
        area,
        [gone].flat().map(key => [key, undefined]),
      ),
    clear: () => write(area, 'clear'),
    onChanged: areas[area],
  });

  return { local: createArea('local'), session: createArea('session'), onChanged: changed };
}
