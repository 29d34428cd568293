import { guard } from './guard';
import type { StorageArea } from './host';
import { createSharedValue, type SharedValue } from './shared-value';
import { sameJson } from './values/same-json';

/** Stored settings as they were read: nothing about their shape is known yet. */
export type StoredSettings = Record<string, unknown>;

/** The settings that one feature restores at start-up. */
export interface SettingsEntry {
  name: string;
  /** Place in the restore: a feature that reads another's restored control comes after it. */
  order?: number;
  keys: string[];
  restore(stored: StoredSettings): void;
  /**
   * Takes over what another window has changed, with the present values of all keys of the entry. A feature without it
   * keeps its own choice until the next start, and may store only values that are nobody else's.
   */
  follow?(stored: StoredSettings): void;
}

/** The stored settings of the panel, each read once. */
export interface Settings {
  add(entry: SettingsEntry): void;
  /**
   * Lets each feature added since the last time restore its own settings, all read in one request. Gives back what was
   * stored.
   */
  restore(): Promise<StoredSettings>;
  /**
   * Stores choices of the trader, by key: the new value, or a function that gives it from what is stored by then. Whatever
   * has parts that another window may have changed meanwhile takes a function; `values/changes.ts` has the usual ones.
   * Tells whether all could be stored: a failed write keeps the choice in this window only.
   */
  save(changes: Readonly<Record<string, unknown>>): Promise<boolean>;
}

/** Settings over the local storage area, which all windows share. */
export function createSettings(area: StorageArea): Settings {
  const added: SettingsEntry[] = [];
  const restored: SettingsEntry[] = [];
  const values = new Map<string, SharedValue<unknown>>();
  /** What the features of this window go by. */
  const known = new Map<string, unknown>();
  let saving: string | undefined;

  function sharedOf(key: string): SharedValue<unknown> {
    const value =
      values.get(key) ??
      createSharedValue<unknown>(
        area,
        key,
        stored => stored,
        () => hear(key),
      );
    values.set(key, value);
    return value;
  }

  function hear(key: string): void {
    const { value } = sharedOf(key);
    const isNews = key !== saving && !sameJson(value, known.get(key));
    known.set(key, value);
    if (!isNews) return;
    for (const { name, keys, follow } of restored)
      if (follow && keys.includes(key))
        guard(`settings ${name}`, () =>
          follow(Object.fromEntries(keys.map(one => [one, sharedOf(one).value]))),
        );
  }

  return {
    add: entry => void added.push(entry),
    async restore() {
      const entries = added.splice(0);
      const keys = [...new Set(entries.flatMap(entry => entry.keys))];
      const stored = await area.get(keys);
      for (const key of keys) sharedOf(key).adopt(stored[key]);
      for (const entry of entries.toSorted((a, b) => (a.order ?? 50) - (b.order ?? 50))) {
        guard(`settings ${entry.name}`, () => entry.restore(stored));
        restored.push(entry);
      }
      return stored;
    },
    save(changes) {
      const writes = Object.entries(changes).map(([key, change]) => {
        saving = key;
        const written = sharedOf(key).change(
          typeof change === 'function' ? stored => change(stored) : () => change,
        );
        saving = undefined;
        return written;
      });
      return Promise.all(writes).then(stored => stored.every(Boolean));
    },
  };
}
