/** The options of a web request with its time limit in milliseconds. */
export interface PlatformRequest extends RequestInit {
  timeout?: number;
}

interface AndroidGlobals {
  /** The native part of the Android host. */
  ZirivezAndroid?: object;
  /** The page side of the Android layer. */
  quorvantelisAndroid?: { fetch(url: string, request: PlatformRequest): Promise<Response> };
}

const globals = globalThis as AndroidGlobals;

/** Whether the page runs inside the Android host; fixed for the life of the page. */
export const isAndroid = Boolean(globals.ZirivezAndroid);

/** What a request that outlasted its limit fails with. */
export function networkTimeout(): DOMException {
  return new DOMException('Délai réseau dépassé.', 'TimeoutError');
}

/**
 * Makes a web request on either host. An error status is a response like any other. On the desktop the limit
 * covers the wait for the reply's head, so that a long stream may go on.
 */
export async function platformFetch(
  url: string,
  { timeout = 12_000, signal, ...request }: PlatformRequest = {},
): Promise<Response> {
  if (isAndroid) {
    const layer = globals.quorvantelisAndroid;
    if (!layer) throw new Error('Couche Android absente.');
    return layer.fetch(url, { ...request, timeout, signal });
  }
  const controller = new AbortController();
  const cancel = () => controller.abort(signal?.reason);
  if (signal?.aborted) cancel();
  else signal?.addEventListener('abort', cancel, { once: true });
  const timer = setTimeout(() => controller.abort(networkTimeout()), timeout);
  try {
    return await fetch(url, { ...request, signal: controller.signal });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
