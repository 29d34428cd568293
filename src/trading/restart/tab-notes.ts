import type { TabStorage } from './tab-storage';
import type { Records, WindowRecord } from './window-record';

/**
 * The records that a tab notes at once for its next page: the storage that all windows share may take seconds. A tab
 * whose storage is full goes on without them.
 */
export function createTabNotes(tab: TabStorage, key: string, parse: (stored: unknown) => Records) {
  function read(): Records {
    try {
      return parse(JSON.parse(tab.getItem(key) ?? '{}'));
    } catch {
      return {};
    }
  }
  /** Tells whether they are noted. */
  function write(records: Records): boolean {
    try {
      tab.setItem(key, JSON.stringify(records));
      return true;
    } catch {
      return false;
    }
  }
  return {
    read,
    write,
    /** The shared storage has this record, and may forget it: only the window's id is still of use. */
    emptied(id: string, { at }: WindowRecord): void {
      const notes = read();
      if (notes[id]?.at === at) write({ ...notes, [id]: { at: 0, watches: [] } });
    },
    drop: (ids: readonly string[]) =>
      write(Object.fromEntries(Object.entries(read()).filter(([id]) => !ids.includes(id)))),
  };
}
