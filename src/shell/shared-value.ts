import type { StorageArea } from './host';
import { withLock } from './locks';

/** A stored value that several windows change at the same time without losing each other's changes. */
export interface SharedValue<Value> {
  /** What is stored, with the changes of this window that are still being written. */
  readonly value: Value;
  /** Takes over what a read of the storage found. */
  adopt(stored: unknown): void;
  /** Reads the storage; fails when it can't be read. */
  load(): Promise<void>;
  /**
   * Changes the value here at once, then in the storage over what stands there by then: `update` may run several
   * times. It gives back its argument when there is nothing to change. Tells whether it could be stored: a failed write
   * keeps the change in this window.
   */
  change(update: (value: Value) => Value): Promise<boolean>;
  /** Like `change`, but nothing changes before it is stored; fails when it can't be. */
  commit(update: (value: Value) => Value): Promise<void>;
}

/**
 * Follows the value under a key of a storage area. `parse` makes sense of whatever is stored there; `changed` hears of
 * every change of the value, also of this window's own.
 */
export function createSharedValue<Value>(
  area: StorageArea,
  key: string,
  parse: (stored: unknown) => Value,
  changed: () => void,
): SharedValue<Value> {
  let stored = parse(undefined);
  let value = stored;
  let isRead = false;
  const unwritten: ((value: Value) => Value)[] = [];

  const read = async () => (await area.get(key))[key];
  const settle = () => {
    value = unwritten.reduce((before, update) => update(before), stored);
    changed();
  };
  function adopt(found: unknown): void {
    stored = parse(found);
    isRead = true;
    settle();
  }
  // Reads wait for the writes before them, so that an older value never follows a newer one.
  const load = () => withLock(`stored ${key}`, async () => adopt(await read()));

  async function store(update: (value: Value) => Value): Promise<void> {
    const before = parse(await read());
    const after = update(before);
    if (after !== before) await area.set({ [key]: after });
    stored = after;
    isRead = true;
  }

  async function write(update: (value: Value) => Value): Promise<boolean> {
    const isStored = await store(update).then(
      () => true,
      () => false,
    );
    if (!isStored) stored = update(stored);
    unwritten.splice(unwritten.indexOf(update), 1);
    return isStored;
  }

  area.onChanged.addListener(changes => {
    if (key in changes) void load().catch(() => {});
  });

  // A page that is closing gets no turn any more, but the browser still takes what it is given. Unread, the value would
  // take the place of all that is stored. A thread has no end to wait for.
  globalThis.addEventListener?.('pagehide', () => {
    if (isRead && unwritten.length) void area.set({ [key]: value }).catch(() => {});
  });

  return {
    get value() {
      return value;
    },
    adopt,
    load,
    change(update) {
      unwritten.push(update);
      settle();
      return withLock(`stored ${key}`, () => write(update));
    },
    commit: update =>
      withLock(`stored ${key}`, async () => {
        await store(update);
        settle();
      }),
  };
}
