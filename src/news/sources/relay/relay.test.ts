/*
 * Checks the relay's news from the raw answer to the labels on screen, and the timing of the
 * client that fetches them. The first two tests call pure functions with a fixed time, so ages are
 * exact. The last one drives the client on fake timers with `chrome` and `fetch` replaced, and
 * records at which second each request leaves.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { benzingaIbkrState } from '../subscriptions/benzinga-state';
import { paidNewsServiceState } from '../subscriptions/paid-state';
import { createIbkrNewsClient } from './client';
import { ibkrNewsConnection } from './connection';
import { type NewsTransport, readNewsSnapshot } from './snapshot';

const now = 1e12;
const state = { connected: true, providersReady: true, providers: { BZ: 'Benzinga' }, headlines: [] };

// Fake timers and stubbed globals would otherwise leak into the next case, which sets up its own.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a row of the relay brings no unsafe link and no flag of trust', () => {
  const row = { id: 1, headline: 'A', provider: 'BZ', time: now };
  // Each added field must vanish: the link has a script scheme, `public`, `licensed` and `release`
  // aren't copied by the reader, and `symbols` is text instead of a list.
  const hostile = { ...row, link: 'javascript:1', public: true, licensed: true, release: {}, symbols: 'x' };
  const read = readNewsSnapshot({
    ...state,
    providers: { bz: 'x' },
    headlines: [hostile, null, { ...row, time: '1' }],
  });
  // The numeric id comes back as text, the null row and the one with a text time are dropped, and
  // the lower-case code "bz" fails the pattern for provider codes. A wrong shape of the whole
  // answer throws instead.
  expect([read.headlines, read.providers]).toEqual([[{ ...row, id: '1', sourceKind: 'ibkr-news' }], {}]);
  expect(() => readNewsSnapshot({ ...state, providers: [] })).toThrow('Réponse News IBKR invalide.');
});

// The labels stand in the order of the three judges: connection, paid service, Benzinga. At 25,000
// ms the first already doubts the stream because it compares with `<`, while the last still
// accepts it with `<=`. At 31,000 ms the state has passed the 30,000 ms limit of `isStale`.
test.each([
  [{}, 0, ['Direct reçu', 'Direct reçu', 'Direct reçu']],
  [{ liveErrors: [10089] }, 0, ['Direct reçu', 'Direct reçu', 'Direct reçu']],
  [
    { liveErrors: [10089], liveHealthyRequests: 0 },
    0,
    ['Droits API à vérifier', 'Droits API à vérifier', 'Non connecté'],
  ],
  [
    { liveReceived: 0, historicalReceived: 9 },
    0,
    ['En attente de manchettes', 'En attente de publication', 'À vérifier'],
  ],
  [{}, 25_000, ['Transport direct à confirmer', 'Flux continu à confirmer', 'Direct reçu']],
  [{}, 31_000, ['Transport direct à confirmer', 'Vérification requise', 'À vérifier']],
])('a reception %o, %i ms old, is judged %o', (change, age, labels) => {
  const BZ = {
    liveRequested: true,
    liveReceived: 1,
    liveHealthyRequests: 1,
    lastLiveReceived: now - age,
    ...change,
  };
  const snapshot = { ...state, providerDiagnostics: 1, paidServicesDiagnostics: 1, providerStates: { BZ } };
  // One age serves for the last live headline, the last packet and the arrival of the state, so a
  // single number moves them all across the limits together.
  const transport: NewsTransport = { kind: 'stream', message: '', lastPacket: now - age };
  const moment = { now, receivedAt: now - age, transport };
  expect([
    ibkrNewsConnection(snapshot, transport, now).providers[0].label,
    paidNewsServiceState('benzinga', snapshot, moment).label,
    benzingaIbkrState(snapshot, moment).label,
  ]).toEqual(labels);
});

// The numbers are seconds since the start. A failing stream is expected after gaps of 2, 4, 8, 16
// and then 30 seconds, a missing one only after 60, and a silent one every 26.
test.each([
  ['is missing', () => new Response('', { status: 404 }), [0, 60]],
  ['fails', () => new Response('', { status: 500 }), [0, 2, 6, 14, 30, 60]],
  [
    'is silent',
    () => new Response(new ReadableStream(), { headers: { 'content-type': 'text/event-stream' } }),
    [0, 26, 52],
  ],
])('a stream that %s is asked for again in its time, and polls stand in', async (_, answer, expected) => {
  vi.useFakeTimers({ now });
  const streams: number[] = [];
  const polls: number[] = [];
  vi.stubGlobal('chrome', { storage: { session: { get: async () => ({ ibkrRelaySession: 'code' }) } } });
  // Only the end of the address tells a stream request from a poll; polls always succeed, so the
  // stream alone varies between cases.
  vi.stubGlobal('fetch', async (address: string) => {
    const isStream = address.endsWith('stream');
    (isStream ? streams : polls).push((Date.now() - now) / 1000);
    return isStream ? answer() : Response.json(state);
  });
  const receive = vi.fn();
  const client = createIbkrNewsClient({ needed: () => true, receive, status() {} });
  // Ticking once a second from 0 to 60 includes the retry due at second 60.
  for (let second = 0; second <= 60; second++) {
    await client.tick();
    await vi.advanceTimersByTimeAsync(1000);
  }
  client.close();
  expect(streams).toEqual(expected);
  // Subtracts each poll's time from the next one's; the shortest gap must be exactly 5 seconds.
  expect(Math.min(...polls.slice(1).map((time, place) => time - polls[place]))).toBe(5);
  expect(receive).toHaveBeenLastCalledWith(expect.objectContaining({ connected: true }));
});
