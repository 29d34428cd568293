/** A record of which nothing is known: a finished one, or one that comes back from the storage. */
export type StoredRecord = Readonly<Record<string, unknown>>;

/** Most entries of a list that are looked at. */
export const listLimit = 50;

/** The latest time that a date can have. */
const latestTime = 8.64e15;

/** The first entries of a value; none when it is no list. */
export const entriesOf = (value: unknown, limit = listLimit): readonly unknown[] =>
  Array.isArray(value) ? value.slice(0, limit) : [];

/** A text cut to a length; nothing when it is blank or no text. */
export const textOf = (value: unknown, limit = 280): string | undefined =>
  typeof value === 'string' && value.trim() ? value.slice(0, limit) : undefined;

/** Whether a value is a time that a date can have. */
export const isTime = (value: unknown): value is number =>
  typeof value === 'number' && value > 0 && value <= latestTime;

/** Whether a value is a price. */
export const isPrice = (value: unknown): value is number =>
  typeof value === 'number' && value > 0 && value < Infinity;

/** A direction as 1, -1 or 0. */
export const directionOf = (value: unknown): 1 | -1 | 0 => (value === 1 || value === -1 ? value : 0);
