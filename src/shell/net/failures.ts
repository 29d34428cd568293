/** Whether a request ended because its caller gave it up. */
export function isCancelled(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'AbortError';
}

/** Whether a request ended because it outlasted its limit. */
export function isTimeout(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'TimeoutError';
}

/** The message of a failure, or `otherwise` for one that has none. */
export function messageOf(error: unknown, otherwise = ''): string {
  return (error instanceof Error && error.message) || otherwise;
}
