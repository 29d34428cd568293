import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { messageOf } from '../../shell/net/failures';
import { type HistoryPageOptions, type RelayHistoryRequest, readIbkrHistoryPage } from './history-page';
import { failureOf } from './relay-error';
import { ibkrRelaySessionKey } from './relay-http';

const now = Date.parse('2026-03-06T15:00:00Z');
const before = now - (now % 60_000);
let code: string | undefined = 'code-1';

beforeEach(() => {
  vi.useFakeTimers({ now });
  code = 'code-1';
  // Reads `code` when it is called, so a test can change the variable after this setup has run.
  const session = { get: async () => ({ [ibkrRelaySessionKey]: code }) };
  vi.stubGlobal('chrome', { storage: { session } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const bar = (time: number, change = {}) => ({ time, o: 2, h: 3, l: 1, c: 2, v: 1, ...change });
/**
 * Echoes the symbol, frame and `before` of the default request in `read`, which the reader
 * compares; a test overrides single fields to break one check.
 */
const page = { provider: 'IBKR', symbol: 'MNQH26', frame: '1m', before, source: 'chart', bars: [], conId: 5 };

/** The way of one read through these answers of the relay; the last one is given again and again. */
async function read(
  answers: (readonly [status: number, body: object] | 'down')[],
  options: HistoryPageOptions = {},
  request: Partial<RelayHistoryRequest> = {},
) {
  let asked = 0;
  vi.stubGlobal('fetch', async () => {
    const answer = answers[Math.min(asked++, answers.length - 1)];
    if (answer === 'down') throw new TypeError('Failed to fetch');
    // Built anew for each request, because the body of a response can be read only once.
    return new Response(JSON.stringify(answer[1]), { status: answer[0] });
  });
  const { signal } = new AbortController();
  // Both handlers are attached before the clock moves, so a failure during the advance is already
  // handled and becomes the outcome.
  const outcome = readIbkrHistoryPage(
    { symbol: 'MNQH26', frame: '1m', before, source: 'chart', signal, ...request },
    options,
  ).then(
    ({ bars }) => bars.map(({ time }) => time - before),
    error => messageOf(error),
  );
  // Longer than the reader's 45 s limit, so even a relay that answers "pending" forever comes to
  // an end here.
  await vi.advanceTimersByTimeAsync(60_000);
  return { outcome: await outcome, asked };
}

test('only sound candles of the page stay, in order, the later of two', async () => {
  // The candle at `before` is too late, the one with a low of 0 and the null are dropped, and the
  // two at -60 000 share one place. The list is out of order on purpose.
  const bars = [
    bar(before),
    bar(before - 60_000, { c: 2.5 }),
    bar(before - 120_000, { l: 0 }),
    null,
    bar(before - 180_000),
    bar(before - 60_000),
  ];
  expect((await read([[200, { ...page, bars }]])).outcome).toEqual([-180_000, -60_000]);
});

test('a read waits for TWS, starts a lost relay once and updates an old one once', async () => {
  const ready = [200, { ...page, bars: [bar(before - 60_000)] }] as const;
  const pending = [200, { ...page, pending: true }] as const;
  expect(await read([pending, pending, ready])).toEqual({ outcome: [-60_000], asked: 3 });

  const startIbkrRelay = vi.fn(async () => {});
  // The lost connection uses up the only start, so the 401 that follows ends the read although a
  // sound page would come next.
  expect(await read(['down', [401, {}], ready], { startIbkrRelay })).toMatchObject({
    outcome: 'Reconnecte le relais dans Comptes IBKR.',
  });
  expect(startIbkrRelay).toHaveBeenCalledOnce();
  expect((await read([[401, {}], ready], { startIbkrRelay })).outcome).toEqual([-60_000]);

  const updateIbkrRelay = vi.fn(async () => {});
  expect((await read([[404, {}], ready], { updateIbkrRelay })).outcome).toEqual([-60_000]);
  expect((await read([[404, {}]], { updateIbkrRelay })).outcome).toBe(
    'Le relais IBKR actif ne fournit pas encore cet historique.',
  );
  // One update in each of the two reads above: the second read gets 404 again after its update and
  // gives up.
  expect(updateIbkrRelay).toHaveBeenCalledTimes(2);
});

test.each([
  ['another symbol', [200, { ...page, symbol: 'NQH26' }], 'Réponse d’historique IBKR invalide.'],
  ['no list', [200, { ...page, bars: 5 }], 'Bougies historiques IBKR manquantes.'],
  [
    'a refusal',
    [500, { error: 'Historique IBKR · 162 · trop de requêtes' }],
    'Historique IBKR · 162 · trop de requêtes',
  ],
  [
    'endless waiting',
    [200, { ...page, pending: true }],
    'TWS n’a pas retourné l’historique dans le délai prévu. Vérifie sa connexion et réessaie.',
  ],
] as const)('%s is told in French', async (_, answer, message) => {
  expect((await read([answer])).outcome).toBe(message);
});

test('without a code and without help the trader has to link the relay', async () => {
  code = undefined;
  expect(await read([])).toEqual({
    outcome: 'Connecte le relais dans Comptes IBKR pour ouvrir l’historique.',
    asked: 0,
  });
});

test('the hours around the session need a stock and a relay that serves them', async () => {
  // Fails on the request itself, before the relay is asked, hence the empty list of answers.
  const futures = await read([], {}, { extended: true });
  expect(futures.outcome).toContain('réservées à l’historique intrajournalier des actions');
  const old = await read([[200, { ...page, symbol: 'AAPL' }]], {}, { extended: true, symbol: 'AAPL' });
  expect(old.outcome).toBe('Les heures étendues exigent le relais IBKR 2.20.541 ou plus récent.');
});

test('an old relay’s dated page counts as a replay page only when it names the contract', async () => {
  const legacy = { ...page, source: undefined, contract: 'MNQH26', bars: [bar(before - 60_000)] };
  const request = { source: 'replay', from: before - 120_000 } as const;
  expect((await read([[200, legacy]], {}, request)).outcome).toEqual([-60_000]);
  // With a single year digit the symbol is not a dated contract of the legacy form, so the missing
  // source counts as an outdated relay.
  const short = { ...legacy, symbol: 'MNQH6', contract: 'MNQH6' };
  const refused = await read([[200, short]], {}, { ...request, symbol: 'MNQH6' });
  expect(refused.outcome).toBe('Le relais IBKR actif ne fournit pas encore cet historique.');
});

test('the broker’s code is read from its message', async () => {
  vi.stubGlobal(
    'fetch',
    async () => new Response('{"error":"Historique IBKR · 420 · pacing"}', { status: 500 }),
  );
  const { signal } = new AbortController();
  // Called directly, since `read` keeps only the message and this test needs the status and the
  // broker's code.
  const failure = await readIbkrHistoryPage({
    symbol: 'MNQH26',
    frame: '1m',
    before,
    source: 'chart',
    signal,
  }).catch(failureOf);
  expect(failure).toMatchObject({ status: 500, brokerCode: 420 });
});
