import { networkTimeout } from './network-timeout';

/** Whether a request ended because its caller gave it up. */
export function isCancelled(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'AbortError';
}

/** Whether a request ended because it outlasted its limit. */
export function isTimeout(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'TimeoutError';
}

/** Whether the browser itself words a failure, in English: that of a storage, a file or a stream. */
const isForeign = (error: unknown) =>
  error instanceof DOMException && !isCancelled(error) && !isTimeout(error);

/** Chromium's words for the end of an `AbortSignal.timeout`. */
const chromiumTimeout = 'signal timed out';

/** The message of a failure, or `otherwise` for one that has none for the trader. */
export function messageOf(error: unknown, otherwise = ''): string {
  if (isTimeout(error) && (error as Error).message === chromiumTimeout) return networkTimeout().message;
  return (error instanceof Error && !isForeign(error) && error.message) || otherwise;
}
