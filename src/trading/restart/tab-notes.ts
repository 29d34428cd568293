import type { TabStorage } from './tab-storage';
import { type Records, recordsIn, type WindowRecord } from './window-record';

/** The records that a tab notes at once for its next page: the storage that all windows share may take seconds. */
export function createTabNotes(tab: TabStorage, key: string) {
  function read(): Records {
    try {
      return recordsIn(JSON.parse(tab.getItem(key) ?? '{}'));
    } catch {
      return {};
    }
  }
  const write = (records: Records) => tab.setItem(key, JSON.stringify(records));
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
