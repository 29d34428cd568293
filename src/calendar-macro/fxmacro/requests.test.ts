/*
 * Runs `createFxRequests` against a stubbed service, storage and clock. Two instances on one
 * storage stand for two windows, so the tests can show that the gap, the daily count and a block
 * are shared. The others cover the kinds of failure, the two ways a request is ended, and answers
 * kept by key.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFxRequests } from './requests';
import { endStub, stubService } from './stub-service.fixture';

const now = Date.parse('2026-03-06T23:59:00Z');
/**
 * The block of 120 s begins a minute before UTC midnight and so reaches into the next day.
 */
const refusals = { blocked: 'bloqué', publicLimit: 'limite', blockFor: () => 120_000 };
const budget = (change: object) => ({
  fxMacroDataBudgetV1: { date: '2026-03-06', count: 0, last: 0, blockedUntil: 0, ...change },
});

afterEach(endStub);

test('two windows share the gap between requests and the count of those without a key', async () => {
  // The last request was 100 ms ago, so the first one waits 250 ms and the others follow 350 ms
  // apart: 250, 600, 950. The count goes from 98 to 100 with the two requests without a key; the
  // one with a key adds nothing, and the fourth is refused unsent.
  const service = stubService(now, budget({ last: now - 100, count: 98 }));
  service.answers['/v1/a'] = { data: [] };
  const windows = [1, 2].map(() => createFxRequests(service.storage, refusals));
  const asked = [
    windows[0].get('/v1/a', {}, { token: '' }),
    windows[1].get('/v1/a', {}, { token: '' }),
    windows[0].get('/v1/a', {}, { token: 'cle' }),
    windows[1].get('/v1/a', {}, { token: '' }),
  ];
  const results = await service.finish(Promise.allSettled(asked));
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'fulfilled', 'rejected']);
  expect(results[3]).toMatchObject({ reason: { kind: 'quota', message: 'limite' } });
  expect(service.requests.map(({ at }) => Math.round(at / 50) * 50)).toEqual([250, 600, 950]);
  expect(service.requests[2].headers.get('X-API-Key')).toBe('cle');
});

test('a refusal blocks every window until its time, or until the next UTC day', async () => {
  const service = stubService(now);
  service.answers['/v1/a'] = () => new Response('', { status: 429 });
  const windows = [1, 2].map(() => createFxRequests(service.storage, refusals));
  const ask = (window: number) =>
    service.finish(windows[window].get('/v1/a', {}, { token: 'cle' })).catch(error => error);
  // A precision of -3 allows a difference of less than 500 ms, as the clock moves on during the
  // request.
  expect(await ask(0)).toMatchObject({ kind: 'quota', retryAt: expect.closeTo(now + 120_000, -3) });
  expect(await ask(1)).toMatchObject({ message: 'bloqué' });
  expect(service.requests).toHaveLength(1);
  service.answers['/v1/a'] = { data: [] };
  // Exactly midnight UTC: the block has a minute left, but the new date clears it.
  vi.setSystemTime(now + 60_000);
  expect(await ask(1)).toEqual({ data: [] });
});

test.each([
  [401, 'rights'],
  [404, 'invalid'],
  [500, 'network'],
])('HTTP %i is a failure of kind %s', async (status, kind) => {
  const service = stubService(now);
  service.answers['/v1/a'] = () => new Response('', { status });
  const request = createFxRequests(service.storage, refusals).get('/v1/a', {}, { token: 'cle' });
  await expect(service.finish(request)).rejects.toMatchObject({ kind });
});

test('a request without an answer ends after 20 s, and a cancelled one with the reason of its caller', async () => {
  const service = stubService(now);
  // Never answers and rejects only when its signal is aborted, so the end comes from the time
  // limit or the caller.
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: RequestInit) =>
      new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  );
  const { get } = createFxRequests(service.storage, refusals);
  await expect(service.finish(get('/v1/a', {}, { token: '' }))).rejects.toThrow('Délai FXMacroData dépassé.');
  const caller = new AbortController();
  const request = get('/v1/a', {}, { token: '', signal: caller.signal });
  setTimeout(() => caller.abort(new Error('assez')), 1000);
  await expect(service.finish(request)).rejects.toThrow('assez');
});

test('what has not changed comes from memory, for the same key only', async () => {
  const service = stubService(now);
  service.answers['/v1/a'] = (_, { headers }) =>
    headers.get('If-None-Match') === 'v1'
      ? new Response(null, { status: 304 })
      : new Response('{"data":[1]}', { headers: { ETag: 'v1' } });
  const { get } = createFxRequests(service.storage, refusals);
  // The second request sends the tag kept from the first, and its empty 304 is filled from memory.
  // Another key clears that memory, so the third goes out without a tag.
  for (const token of ['un', 'un', 'deux'])
    expect(await service.finish(get('/v1/a', {}, { token, unlessSame: true }))).toEqual({ data: [1] });
  expect(service.requests.map(({ headers }) => headers.get('If-None-Match'))).toEqual([null, 'v1', null]);
});
