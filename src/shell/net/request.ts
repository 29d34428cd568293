import { untilAborted } from '../abortable';
import { isAndroid } from '../android';
import { after } from '../worker-clock';
import { networkTimeout } from './network-timeout';
import { inFrench, type PlatformRequest, platformFetch } from './platform-fetch';

/** A request that tells nothing of the trader, passes every cache and is never led elsewhere. */
export const anonymous = {
  credentials: 'omit',
  cache: 'no-store',
  redirect: 'error',
  referrerPolicy: 'no-referrer',
} as const satisfies RequestInit;

/** What a request to a service adds to `anonymous`, or changes of it. */
export interface ServiceRequest extends PlatformRequest {
  /** Another way to the network. */
  fetcher?: typeof platformFetch;
}

/** Makes a request whose signal also ends the answer: one left behind keeps its connection, and a site may have six. */
export const fetchWhole: typeof platformFetch = async (url, options) => {
  if (isAndroid) return platformFetch(url, options);
  try {
    return await fetch(url, options);
  } catch (error) {
    throw inFrench(error);
  }
};

/**
 * Asks a service and reads its answer under one time limit: a body that stops coming holds nobody up. Fails with the
 * signal's reason, with `networkTimeout`, or as the request or `read` do.
 */
export async function request<Value>(
  url: string,
  { fetcher = fetchWhole, timeout = 12_000, signal, ...options }: ServiceRequest,
  read: (response: Response) => Promise<Value>,
): Promise<Value> {
  const late = new AbortController();
  const stopClock = after(timeout, () => late.abort(networkTimeout()));
  const either = signal ? AbortSignal.any([signal, late.signal]) : late.signal;
  try {
    const asked = fetcher(url, { ...anonymous, ...options, timeout, signal: either });
    return await untilAborted(asked.then(read), either);
  } finally {
    stopClock();
  }
}
