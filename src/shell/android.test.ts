/*
 * Runs `platformFetch` against a local HTTP server whose paths each act out one kind of reply:
 * none at all, an error status, a slow body or a plain answer. The tests cover the time limit,
 * cancelling by the caller and the hand-over to the Android layer. The server is shared, and
 * `base` is known only once it listens.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { platformFetch } from './net/platform-fetch';

/** Time enough for the head of a reply on a busy machine; the slow body comes later still. */
const headLimit = 2000;

let server: Server;
let base = '';

beforeAll(async () => {
  server = createServer((request, reply) => {
    // Never answered, so only a time-out or the caller's signal can end the request.
    if (request.url === '/silent') return;
    reply.writeHead(request.url === '/broken' ? 500 : 200);
    if (request.url === '/slow-body') {
      reply.write('a');
      // The head leaves at once and the body ends after 2200 ms, past the limit of 2000 that the
      // test sets.
      setTimeout(() => reply.end('b'), headLimit + 200);
    } else reply.end('done');
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});
afterEach(() => {
  vi.unstubAllGlobals();
  // Makes the next dynamic import evaluate its module anew, instead of reusing one loaded under
  // other globals.
  vi.resetModules();
});

test('a request without a reply fails with the time-out error', async () => {
  await expect(platformFetch(`${base}/silent`, { timeout: 30 })).rejects.toMatchObject({
    name: 'TimeoutError',
    message: 'Délai réseau dépassé.',
  });
});

test('the caller cancels with its own reason, before or during the request', async () => {
  const late = new AbortController();
  const request = platformFetch(`${base}/silent`, { signal: late.signal });
  late.abort(new Error('autre contrat'));
  await expect(request).rejects.toThrow('autre contrat');
  // The signal has already fired here, so the request must fail with the same reason even on a
  // path that answers.
  await expect(platformFetch(`${base}/ok`, { signal: late.signal })).rejects.toThrow('autre contrat');
});

test('an error status is returned, and neither limit nor signal touches a reply whose head is there', async () => {
  expect((await platformFetch(`${base}/broken`)).status).toBe(500);
  const caller = new AbortController();
  const reply = await platformFetch(`${base}/slow-body`, { timeout: headLimit, signal: caller.signal });
  caller.abort();
  expect(await reply.text()).toBe('ab');
});

test('on Android the request goes to the page-side layer with its limit', async () => {
  const layer = { fetch: vi.fn(async () => new Response('pont')) };
  vi.stubGlobal('ZirivezAndroid', {});
  vi.stubGlobal('quorvantelisAndroid', layer);
  // Imported only after the globals are stubbed; the `platformFetch` from the top of the file was
  // loaded without them.
  const android = await import('./net/platform-fetch');
  expect(await (await android.platformFetch('https://a.example/', { method: 'POST' })).text()).toBe('pont');
  // The caller gave no limit, so the 12 seconds come from `platformFetch` itself.
  expect(layer.fetch).toHaveBeenCalledWith('https://a.example/', {
    method: 'POST',
    timeout: 12_000,
    signal: undefined,
  });
});
