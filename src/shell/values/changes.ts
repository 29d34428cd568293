import { isRecord } from './records';
import { sameJson } from './same-json';

const listOf = (stored: unknown): readonly unknown[] => (Array.isArray(stored) ? stored : []);

/** Changes fields of a stored record, and leaves the others as they are by then. A field without a value goes. */
export const withFields =
  (change: Readonly<Record<string, unknown>>) =>
  (stored: unknown): Record<string, unknown> =>
    Object.fromEntries(
      Object.entries({ ...(isRecord(stored) ? stored : {}), ...change }).filter(
        ([, value]) => value !== undefined,
      ),
    );

/** Changes one field of a stored record by what is in it by then. */
export const withField =
  (name: string, change: (stored: unknown) => unknown) =>
  (stored: unknown): Record<string, unknown> =>
    withFields({ [name]: change(isRecord(stored) ? stored[name] : undefined) })(stored);

/** Adds rows to a stored list and takes others out, and leaves those of other windows where they are. */
export const withRows =
  ({ added = [], removed = [] }: { added?: readonly unknown[]; removed?: readonly unknown[] }) =>
  (stored: unknown): unknown[] => {
    const isIn = (rows: readonly unknown[], row: unknown) => rows.some(one => sameJson(one, row));
    const kept = listOf(stored).filter(row => !isIn(removed, row));
    return [...kept, ...added.filter(row => !isIn(kept, row))];
  };
