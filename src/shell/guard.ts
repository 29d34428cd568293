const reported = new Set<string>();

function report(name: string, error: unknown): void {
  const cause = `${name}: ${error instanceof Error ? `${error.name}: ${error.message}` : String(error)}`;
  if (reported.has(cause)) return;
  // Messages that carry a price or a time would otherwise pile up over a trading day.
  if (reported.size >= 500) reported.clear();
  reported.add(cause);
  console.error(`${name}:`, error);
}

/**
 * Runs one step so that its failure stops nothing else: each distinct error is logged once and the value is then
 * missing.
 */
export function guard<Value>(name: string, run: () => Promise<Value>): Promise<Value | undefined>;
export function guard<Value>(name: string, run: () => Value): Value | undefined;
export function guard(name: string, run: () => unknown): unknown {
  try {
    const value = run();
    return value instanceof Promise ? value.catch(error => report(name, error)) : value;
  } catch (error) {
    report(name, error);
  }
}
