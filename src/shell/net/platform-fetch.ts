import { androidLayer, isAndroid } from '../android';
import { networkTimeout } from './network-timeout';

/** The options of a web request with its time limit in milliseconds. */
export interface PlatformRequest extends RequestInit {
  timeout?: number;
}

/** The browser words a lost network in English; the Android host says the same in French. */
export const inFrench = (error: unknown) =>
  error instanceof TypeError && error.message.startsWith('Failed to fetch')
    ? new TypeError('Connexion réseau impossible.', { cause: error })
    : error;

/**
 * Makes a web request on either host. An error status is a response like any other. On the desktop the limit
 * covers the wait for the reply's head, so that a long stream may go on.
 */
export async function platformFetch(
  url: string,
  { timeout = 12_000, signal, ...request }: PlatformRequest = {},
): Promise<Response> {
  if (isAndroid) return androidLayer()!.fetch(url, { ...request, timeout, signal });
  const controller = new AbortController();
  const cancel = () => controller.abort(signal?.reason);
  if (signal?.aborted) cancel();
  else signal?.addEventListener('abort', cancel, { once: true });
  const timer = setTimeout(() => controller.abort(networkTimeout()), timeout);
  try {
    return await fetch(url, { ...request, signal: controller.signal });
  } catch (error) {
    throw inFrench(error);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
