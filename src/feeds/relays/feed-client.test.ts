/*
 * Runs the chart feed client against a faked relay and checks the statuses, chart calls and
 * queries that come out. The helper openClient stubs the session code and fetch, and records
 * statuses in told and chart polls in asked. The client polls as soon as it is created, so tests
 * only move the fake clock: the next poll normally comes after 250 ms, or 2500 ms after a failure.
 * The waits are fitted to those gaps and must change with them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ChartFeedOptions, createChartFeedClient } from './feed-client';
import type { ChartFeedStatus } from './feed-reply';
import { ibkrRelaySessionKey } from './relay-http';

/**
 * Thirty seconds into a minute, so cutoff falls on 15:00:00 and the candle in minutes, from 14:59,
 * has just closed.
 */
const now = Date.parse('2026-03-06T15:00:30Z');
const cutoff = now - 30_000;
beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * A healthy answer without minutes or trades, for tests to extend. Its NQH6 counts as the NQH26
 * that the client asks for; NQM6 doesn't.
 */
const reply = {
  schema: 1,
  provider: 'ibkr',
  symbol: 'NQH6',
  epoch: 'a',
  sequence: 2,
  events: [],
  connected: true,
  mode: 'realtime',
  relayVersion: '2.20.574',
};
const trade = (seq: number, change = {}) => ({
  seq,
  time: Date.now() - 500,
  price: 100,
  volume: 1,
  type: 0,
  ...change,
});
const minutes = [{ time: cutoff - 60_000, o: 1, h: 2, l: 1, c: 2, v: 1 }];
/**
 * It has no hours field, so a client that wants extended hours refuses it.
 */
const stock = { ...reply, symbol: 'AAPL', secType: 'STK', currency: 'USD', exchange: 'SMART', conId: 265598 };

/** A client whose relay answers with these records or statuses in turn, the last one for ever. */
function openClient(
  answers: (object | number | 'down')[],
  options: Partial<ChartFeedOptions> = {},
  code = 'code',
) {
  const asked: URLSearchParams[] = [];
  vi.stubGlobal('chrome', { storage: { session: { get: async () => ({ [ibkrRelaySessionKey]: code }) } } });
  vi.stubGlobal('fetch', async (url: string) => {
    const { pathname, searchParams } = new URL(url);
    // Requests to other routes, such as the minute history, also use up an answer but aren't
    // counted as polls.
    if (pathname === '/ibkr-chart') asked.push(searchParams);
    const answer = answers.length > 1 ? answers.shift()! : answers[0];
    if (answer === 'down') throw new TypeError('Failed to fetch');
    return typeof answer === 'number'
      ? new Response('{}', { status: answer })
      : new Response(JSON.stringify(answer));
  });
  const told: ChartFeedStatus[] = [];
  const callbacks = { seed: vi.fn(rows => rows.length), receive: vi.fn(() => true), depth: vi.fn() };
  // The test's options are spread last, so a seed passed there replaces the mock that openClient
  // returns.
  const client = createChartFeedClient({
    provider: 'ibkr',
    symbol: 'NQH26',
    equity: false,
    extended: false,
    ...callbacks,
    state: status => told.push(status),
    instrument() {},
    needsDepth: () => false,
    readRithmic: async () => ({}),
    ...options,
  });
  return { client, told, asked, ...callbacks, wait: (ms: number) => vi.advanceTimersByTimeAsync(ms) };
}

const asStock = { symbol: 'AAPL', equity: true };

test.each<[string, object | number | 'down', string, Partial<ChartFeedOptions>?, string?]>([
  [
    'no code',
    reply,
    'Le graphique a besoin d’une connexion IBKR. Ouvre Comptes IBKR pour connecter le relais TWS.',
    {},
    '',
  ],
  ['no relay', 'down', 'Relais IBKR inaccessible. Vérifie que TWS est ouvert.'],
  ['a wrong code', 401, 'Code du relais IBKR refusé. Reconnecte Comptes IBKR.'],
  ['an old relay', 404, 'Le relais IBKR actif doit être mis à jour.'],
  ['a failing relay', 500, 'Flux IBKR indisponible (HTTP 500).'],
  ['another contract', { ...reply, symbol: 'NQM6' }, 'Réponse du flux graphique invalide.'],
  ['TWS closed', { ...reply, connected: false }, 'Relais IBKR joignable · TWS n’est pas connecté.'],
  ['hours nobody asked for', { ...reply, hours: 'extended' }, 'Séance IBKR inattendue pour ce graphique.'],
  [
    'no extended hours',
    stock,
    'Les heures étendues exigent le relais IBKR 2.20.541 ou plus récent.',
    { ...asStock, extended: true },
  ],
])('%s is told in French, and the next poll follows', async (_, answer, message, options, code) => {
  const { told, asked, wait } = openClient([answer], options, code);
  await wait(10);
  expect(told.at(-1)).toMatchObject({ ready: false, connected: false, degraded: true, message });
  // 2600 ms outlast the pause after a failure. Without a code the poll fails before any request,
  // so there the count stays the same.
  const before = asked.length;
  await wait(2600);
  expect(asked.length > before).toBe(code !== '');
});

test('a trade that makes no sense keeps the whole answer from the chart', async () => {
  const bars = { historyReady: true, bars: minutes, historyCutoff: cutoff };
  // The faults are a repeated seq, a skipped seq and a trade 90 s ahead. The only minutes come
  // with the first answer and are kept although its trades are refused; otherwise the last status
  // couldn't be ready.
  const { told, asked, receive, wait } = openClient([
    { ...reply, ...bars, events: [trade(1), trade(1)] },
    { ...reply, events: [trade(1), trade(3)] },
    { ...reply, events: [trade(1), trade(2, { time: now + 90_000 })] },
    { ...reply, events: [trade(1), trade(2)] },
  ]);
  // Failed polls run at 0, 2500 and 5000 ms, the sound one at 7500. Its trades are then 8 s old,
  // within the 15 s that count as recent.
  await wait(5100);
  expect(receive).not.toHaveBeenCalled();
  expect(told.at(-1)!.message).toBe('Transaction du flux graphique invalide.');
  await wait(2600);
  expect(receive).toHaveBeenCalledTimes(2);
  expect(asked.map(query => query.get('since'))).toEqual(['0', '0', '0', '0']);
  expect(told.at(-1)).toMatchObject({ ready: true, message: 'Ticks en temps réel · NQH26' });
});

test.each([
  ['a future', {}, {}, false],
  ['a stock', { ...stock, conId: 265598 }, asStock, true],
])(
  'refused trades of %s never count as live, with or without a reason',
  async (_, change, options, drawn) => {
    const denied = { historyReady: true, bars: minutes, historyCutoff: cutoff, tickPermissionDenied: true };
    for (const tickError of [undefined, 'Abonnement manquant.']) {
      const answer = { ...reply, ...change, ...denied, tickError, events: [trade(1)] };
      const { client, told, receive, wait } = openClient([answer], options);
      await wait(10);
      // A verified stock still draws its trades, but ready stays false while the subscription has
      // a problem.
      expect([told.at(-1)!.ready, receive.mock.calls.length > 0]).toEqual([false, drawn]);
      // Left open, this client would poll on into the second round and use its stub.
      client.close();
    }
  },
);

test('another stream, or a hole in it, begins from the start', async () => {
  const first = { ...reply, historyReady: true, bars: minutes, historyCutoff: cutoff };
  // The second poll, at 250 ms, meets epoch b, which drops the stream and empties the book. The
  // third, at 500 ms, therefore asks with since 0 and for history again.
  const { told, asked, depth, wait } = openClient([first, { ...reply, epoch: 'b' }, first]);
  await wait(300);
  expect(told.at(-1)).toMatchObject({
    reset: true,
    message: 'Flux interrompu · resynchronisation du graphique…',
  });
  expect(depth).toHaveBeenLastCalledWith();
  await wait(250);
  expect(['since', 'history'].map(name => asked.at(-1)!.get(name))).toEqual(['0', '1']);
});

test('minutes are shown before the relay has all of them', async () => {
  const part = { ...reply, historyReady: false, historyPending: true, bars: minutes, historyCutoff: cutoff };
  // The middle answer brings no minutes; the complete ones then reach a chart that is already
  // seeded, so initial is false.
  const { seed, wait } = openClient([part, reply, { ...part, historyReady: true, historyPending: false }]);
  await wait(10);
  expect(seed.mock.calls).toEqual([[minutes, expect.objectContaining({ initial: true })]]);
  await wait(2500);
  expect(seed).toHaveBeenLastCalledWith(minutes, expect.objectContaining({ initial: false }));
});

test('refused minutes are said and asked for again; a sound history is asked for once', async () => {
  const first = { ...reply, historyReady: true, bars: minutes, historyCutoff: cutoff };
  const refused = openClient([first], { seed: () => 0 });
  await refused.wait(10);
  expect(refused.told.at(-1)!.message).toContain('Aucune bougie minute IBKR exploitable pour NQH26.');
  await refused.wait(1300);
  // Polls are 250 ms apart: the fifth, at 1000 ms, asks for history again because none of the
  // minutes was accepted.
  expect(refused.asked.map(query => query.get('history'))).toEqual(['1', '0', '0', '0', '1', '0']);
  refused.client.close();

  const sound = openClient([first, reply]);
  await sound.wait(3000);
  expect(sound.asked.filter(query => query.get('history') === '1')).toHaveLength(1);
});

test.each<[string, object | number]>([
  ['under another contract id', { ...stock, conId: 4, events: [trade(1, { time: now })] }],
  ['that the relay refuses', 400],
  ['that the relay takes for a future', { error: 'Sélectionne une échéance CME NQ ou MNQ.' }],
])('a stock %s gets its minutes as history and never a live trade', async (_, live) => {
  const page = {
    provider: 'IBKR',
    symbol: 'AAPL',
    frame: '1m',
    before: cutoff,
    conId: 265598,
    bars: minutes,
  };
  // One poll uses both answers: the live one sends the client to the history route, whose page has
  // the expected conId.
  const { told, receive, seed, wait } = openClient([live, page], asStock);
  await wait(10);
  expect(seed).toHaveBeenCalledWith(
    [expect.objectContaining(minutes[0])],
    expect.objectContaining({ initial: true }),
  );
  expect(receive).not.toHaveBeenCalled();
  expect(told.at(-1)).toMatchObject({
    connected: true,
    action: 'connect',
    message: 'Historique IBKR de AAPL · flux de transactions en attente.',
  });
});

test('a relay that takes long to start is waited for, and a closed client says nothing more', async () => {
  const start = vi.fn(() => new Promise(() => {}));
  const silent = openClient([reply], { startIbkrRelay: start }, '');
  await silent.wait(50_000);
  // The start never settles, so the 23 s poll limit cuts each wait and the next poll follows 250
  // ms later: starts come at 0, 23.25 and 46.5 s. An aborted wait returns without an error, so no
  // failure status comes between.
  expect(start).toHaveBeenCalledTimes(3);
  expect(new Set(silent.told.map(({ message }) => message))).toEqual(
    new Set(['Connexion automatique au relais IBKR…']),
  );
  silent.client.close();
  const count = silent.told.length;
  await silent.wait(30_000);
  expect(silent.told).toHaveLength(count);
});
