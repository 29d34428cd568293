import { isRecord } from './records';

/** The JSON text of a value with the fields of every record in the order of their names. */
export const sortedJson = (value: unknown): string =>
  JSON.stringify(value, (_, part) =>
    isRecord(part) ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1))) : part,
  );

/** Whether two values are the same data. The browser's storage gives fields back in another order than it got them. */
export const sameJson = (a: unknown, b: unknown): boolean => sortedJson(a) === sortedJson(b);
