import type { StorageArea } from '../host';

/** The JSON form of a value read back, as storage would give it. */
export function storedCopy<Value>(value: Value): Value {
  const text = JSON.stringify(value);
  return text === undefined ? (undefined as Value) : JSON.parse(text);
}

/**
 * Answers a request to a storage area: a record asks for its keys and brings what takes the place of missing values;
 * without a request everything is meant.
 */
export function answerRequest(
  request: Parameters<StorageArea['get']>[0],
  allKeys: () => string[],
  read: (key: string) => unknown,
): Record<string, unknown> {
  const keys = typeof request === 'string' ? [request] : (request ?? allKeys());
  const defaults = Array.isArray(keys) ? {} : keys;
  const found: Record<string, unknown> = {};
  for (const key of Array.isArray(keys) ? keys : Object.keys(keys)) {
    const stored = read(key);
    const value = stored === undefined ? storedCopy(defaults[key]) : stored;
    if (value !== undefined) found[key] = value;
  }
  return found;
}
