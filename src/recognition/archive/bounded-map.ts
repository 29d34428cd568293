/** Adds an entry as the newest one and forgets the oldest ones beyond the limit. */
export function keepNewest<Value>(
  entries: Map<string, Value>,
  key: string,
  value: Value,
  limit: number,
): void {
  entries.delete(key);
  entries.set(key, value);
  for (const oldest of entries.keys()) {
    if (entries.size <= limit) return;
    entries.delete(oldest);
  }
}

/** Runs a computation once for all who ask for the same key. One that fails is forgotten, so the next one tries again. */
export function computeOnce<Value>(
  entries: Map<string, Promise<Value>>,
  key: string,
  limit: number,
  compute: () => Promise<Value>,
): Promise<Value> {
  const known = entries.get(key);
  if (known) return known;
  const computed = compute();
  keepNewest(entries, key, computed, limit);
  computed.catch(() => {
    if (entries.get(key) === computed) entries.delete(key);
  });
  return computed;
}
