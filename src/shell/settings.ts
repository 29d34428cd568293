import { guard } from './guard';
import type { StorageArea } from './host';

/** Stored settings as they were read: nothing about their shape is known yet. */
export type StoredSettings = Record<string, unknown>;

/** The settings that one feature restores at start-up. */
export interface SettingsEntry {
  name: string;
  /** Place in the restore: a feature that reads another's restored control comes after it. */
  order?: number;
  keys: string[];
  restore(stored: StoredSettings): void;
}

/** The stored settings of the panel, each read once. */
export interface Settings {
  add(entry: SettingsEntry): void;
  /**
   * Lets each feature added since the last time restore its own settings, all read in one request. Gives back what was
   * stored.
   */
  restore(): Promise<StoredSettings>;
  /** Stores a choice of the trader; a failed write keeps the choice in this window only. */
  save(values: StoredSettings): void;
}

/** Settings over the local storage area. */
export function createSettings(area: StorageArea): Settings {
  const entries: SettingsEntry[] = [];
  return {
    add: entry => void entries.push(entry),
    async restore() {
      const added = entries.splice(0);
      const stored = await area.get([...new Set(added.flatMap(entry => entry.keys))]);
      for (const entry of added.toSorted((a, b) => (a.order ?? 50) - (b.order ?? 50)))
        guard(`settings ${entry.name}`, () => entry.restore(stored));
      return stored;
    },
    save: values => void area.set(values).catch(() => {}),
  };
}
