import { networkTimeout } from '../net/network-timeout';
import type { PlatformRequest } from '../net/platform-fetch';
import type { AndroidBridge } from './bridge';
import { bridgedHeaders, checkHeaders, checkRequest, checkTranslation, isTranslation } from './request-rules';

const defaultLimit = 20_000;
const longestLimit = 2 ** 31 - 1;

type WebFetch = typeof globalThis.fetch;

/** The native part's reply to one request; status 0 when there was none. */
type Reply = (status: number, body: string, headers?: HeadersInit) => void;

function limitOf(timeout: unknown): number {
  if (typeof timeout !== 'number' || !Number.isFinite(timeout) || timeout <= 0) return defaultLimit;
  return Math.min(Math.max(Math.trunc(timeout), 1), longestLimit);
}

/** The text of a request's body; names its kind in the headers when the caller didn't. */
async function readBody(
  request: Request | undefined,
  { body }: RequestInit,
  headers: Headers,
): Promise<string | undefined> {
  let content = body ?? undefined;
  if (content === undefined && request && !/^(GET|HEAD)$/.test(request.method))
    content = (await request.text()) || undefined;
  if (content === undefined) return undefined;
  const isForm = content instanceof URLSearchParams;
  const text = isForm ? String(content) : content;
  if (typeof text !== 'string')
    throw new TypeError('Le pont Android attend un corps texte. Les fichiers sont importés localement.');
  const type = isForm ? 'application/x-www-form-urlencoded' : 'text/plain';
  if (!headers.has('content-type')) headers.set('content-type', `${type};charset=UTF-8`);
  return text;
}

/**
 * The native part hands over texts. A response would turn one into bytes and back, which for the histories of a start
 * takes longer than reading them: so `text` and `json` take it as it is, and only who wants bytes has them made.
 */
function makeResponse(url: URL, method: string, ...[status, body, headers]: Parameters<Reply>): Response {
  const isEmpty = method === 'HEAD' || [204, 205, 304].includes(status);
  const content = isEmpty ? '' : body.replace(/^\uFEFF/, '');
  const fields = new Headers(headers);
  if (!isEmpty && !fields.has('content-type')) fields.set('content-type', 'text/plain;charset=UTF-8');
  const response = new Response(null, { status, headers: fields });
  const inBytes = () => new Response(isEmpty ? null : body);
  return Object.defineProperties(response, {
    url: { value: url.href },
    text: { value: async () => content },
    json: { value: async () => JSON.parse(content) },
    arrayBuffer: { value: () => inBytes().arrayBuffer() },
    blob: { value: () => inBytes().blob() },
    body: { get: () => inBytes().body },
    clone: { value: () => makeResponse(url, method, status, body, headers) },
  });
}

/**
 * Web requests on Android. The page's own files and translations are fetched by the web view; everything else is
 * checked against the known services and made by the native part, which answers through `androidResponse`.
 */
export function createFetchAndroid(
  bridge: Pick<AndroidBridge, 'requestWithTimeout' | 'request' | 'cancelRequest'>,
  webFetch: WebFetch,
) {
  const pending = new Map<number, Reply>();
  let lastNumber = 0;

  function send(
    url: URL,
    method: string,
    headers: Headers,
    body: string | undefined,
    { signal, timeout }: { signal?: AbortSignal | null; timeout: number },
  ): Promise<Response> {
    return new Promise((resolve, reject) => {
      const number = ++lastNumber;
      const end = () => {
        pending.delete(number);
        clearTimeout(timer);
        signal?.removeEventListener('abort', abort);
      };
      const abandon = (reason: unknown) => {
        end();
        try {
          bridge.cancelRequest?.(number);
        } catch {}
        reject(reason);
      };
      const abort = () => abandon(abortReason(signal!));
      const timer = setTimeout(() => abandon(networkTimeout()), timeout);
      pending.set(number, (status, text, replyHeaders) => {
        end();
        if (!status) return reject(new TypeError('Connexion réseau impossible.'));
        try {
          resolve(makeResponse(url, method, status, text, replyHeaders));
        } catch (error) {
          reject(error);
        }
      });
      signal?.addEventListener('abort', abort, { once: true });
      // The signal may have fired while the body was read.
      if (signal?.aborted) return abort();
      const fields = JSON.stringify(bridgedHeaders(headers));
      try {
        if (bridge.requestWithTimeout)
          bridge.requestWithTimeout(number, url.href, method, fields, body ?? '', timeout);
        else bridge.request!(number, url.href, method, fields, body ?? '');
      } catch (error) {
        end();
        reject(error);
      }
    });
  }

  return {
    async fetchAndroid(input: RequestInfo | URL, options: PlatformRequest = {}): Promise<Response> {
      const request = input instanceof Request ? input : undefined;
      const url = new URL(request?.url ?? String(input), document.baseURI);
      if (url.origin === location.origin || url.protocol === 'blob:' || url.protocol === 'data:')
        return webFetch(input, options);

      const method = (options.method ?? request?.method ?? 'GET').toUpperCase();
      const signal = options.signal ?? request?.signal;
      if (isTranslation(url)) {
        checkTranslation(url, method);
        return webFetch(url.href, {
          credentials: 'omit',
          redirect: 'error',
          cache: 'no-store',
          referrerPolicy: 'no-referrer',
          signal,
        });
      }

      checkRequest(url, method);
      const headers = new Headers(request?.headers);
      new Headers(options.headers).forEach((value, name) => {
        headers.set(name, value);
      });
      checkHeaders(url, headers);
      if (signal?.aborted) throw abortReason(signal);
      const body = await readBody(request, options, headers);
      if (body !== undefined && (method === 'GET' || method === 'HEAD'))
        throw new TypeError('Une requête GET/HEAD ne peut pas contenir de corps.');
      return send(url, method, headers, body, { signal, timeout: limitOf(options.timeout) });
    },

    /** Takes the native part's reply; one that nobody waits for any more is dropped. */
    androidResponse(number: unknown, status: unknown, body?: string, headers?: HeadersInit): void {
      pending.get(Number(number))?.(Number(status), body ?? '', headers);
    },
  };
}

const abortReason = (signal: AbortSignal): unknown =>
  signal.reason ?? new DOMException('Requête annulée.', 'AbortError');
