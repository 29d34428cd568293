import type { StorageArea } from '../../shell/host';

/** How long in ms another window may take the signal of a close for an entry. */
const signalSpan = 3000;
const prefix = 'automaticClose:';

/**
 * Tells all windows of a strategy's close as it leaves. Another window may not have seen the position yet: once that is
 * closed, the same signal would open the opposite one there.
 */
export function createCloseNotes(area: StorageArea, now: () => number = Date.now) {
  const heard = new Map<string, number>();
  area.onChanged.addListener(changes => {
    for (const name of Object.keys(changes)) if (name.startsWith(prefix)) heard.set(name, now());
  });
  return {
    /** The exit doesn't wait for this. */
    note(key: string): void {
      const name = prefix + key;
      heard.set(name, now());
      void area.set({ [name]: now() }).catch(() => {});
    },
    isRecent: (key: string): boolean =>
      Math.abs(now() - (heard.get(prefix + key) ?? Number.NEGATIVE_INFINITY)) < signalSpan,
  };
}

/** The closes of the strategies in all windows. */
export type CloseNotes = ReturnType<typeof createCloseNotes>;
