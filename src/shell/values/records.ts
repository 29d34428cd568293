/** Whether a stored or received value is a plain record, not a list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The fields of a stored or received value; none when it is no object. */
export const fieldsOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};

/** What `read` makes of each field of a stored value; a field of which it makes nothing is left out. */
export const readFields = <Value>(
  stored: unknown,
  read: (value: unknown, name: string) => Value | undefined,
): Record<string, Value> =>
  Object.fromEntries(
    Object.entries(fieldsOf(stored)).flatMap(([name, value]) => {
      const known = read(value, name);
      return known === undefined ? [] : [[name, known]];
    }),
  );
