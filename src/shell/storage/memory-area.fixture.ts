import type { StorageArea, StorageChanges } from '../host';
import { sortedJson } from '../values/same-json';
import { answerRequest } from './storage-request';

/**
 * A storage area that lives in memory and tells all its listeners of every change, as windows share one. Like the
 * browser's, it keeps only JSON data and sorts their fields. For tests.
 */
export function createMemoryArea(values: Record<string, unknown> = {}): StorageArea {
  const stored = new Map(Object.entries(values));
  const listeners = new Set<(changes: StorageChanges) => void>();
  const write = (changed: Record<string, unknown>) => {
    const changes: StorageChanges = {};
    for (const [key, value] of Object.entries(changed)) {
      changes[key] = { oldValue: stored.get(key), newValue: value };
      if (value === undefined) stored.delete(key);
      else stored.set(key, JSON.parse(sortedJson(value)));
    }
    queueMicrotask(() => {
      for (const listener of listeners) listener(changes);
    });
  };
  return {
    get: async request =>
      answerRequest(
        request,
        () => [...stored.keys()],
        key => stored.get(key),
      ),
    set: async changed => write(changed),
    remove: async keys => write(Object.fromEntries([keys].flat().map(key => [key, undefined]))),
    clear: async () => write(Object.fromEntries([...stored.keys()].map(key => [key, undefined]))),
    onChanged: {
      addListener: listener => listeners.add(listener),
      removeListener: listener => listeners.delete(listener),
    },
  };
}
