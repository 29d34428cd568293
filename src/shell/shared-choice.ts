import type { Settings } from './settings';
import { rebase } from './values/rebase';

/** A choice of the trader with several parts, which all windows share. */
export interface SharedChoice<Value> {
  readonly value: Value;
  /**
   * Takes over and stores what the trader has chosen here; parts that another window has changed meanwhile stay. Tells
   * whether it could be stored.
   */
  change(next: Value): Promise<boolean>;
}

/** How a choice is kept. */
export interface SharedChoiceOptions<Value> {
  name: string;
  key: string;
  /** Its place in the restore. */
  order?: number;
  /** Makes sense of whatever is stored. */
  parse(stored: unknown): Value;
  /** What is stored, where that isn't the value itself. */
  store?(value: Value): unknown;
  /** Parts that each window has for itself: a new window begins with the newest. */
  own?: readonly (keyof Value)[];
  /** Hears of every change: by the trader here or in another window, and of the stored choice. */
  changed(value: Value, before: Value): void;
}

/** Keeps a choice under a key of the settings. */
export function createSharedChoice<Value extends object>(
  settings: Pick<Settings, 'add' | 'save'>,
  { name, key, order, parse, store = value => value, own = [], changed }: SharedChoiceOptions<Value>,
): SharedChoice<Value> {
  const untouched = parse(undefined);
  let value = untouched;

  function take(next: Value): void {
    const before = value;
    value = next;
    changed(value, before);
  }
  settings.add({
    name,
    keys: [key],
    order,
    // The trader may have been faster than the storage.
    restore: stored => take(rebase(parse(stored[key]), untouched, value)),
    follow(stored) {
      const kept = Object.fromEntries(own.map(part => [part, value[part]]));
      take(own.length ? { ...parse(stored[key]), ...kept } : parse(stored[key]));
    },
  });
  return {
    get value() {
      return value;
    },
    change(next) {
      const before = value;
      const written = settings.save({
        [key]: (stored: unknown) => store(rebase(parse(stored), before, next)),
      });
      take(next);
      return written;
    },
  };
}
