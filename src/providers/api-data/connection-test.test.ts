/*
 * Runs the connection test of a provider against a stubbed `fetch`, so that no request reaches the
 * network, and checks the status and kind that come back. One table sends provider answers through
 * the whole path from planned request to verdict. A second one shows that unusable credentials are
 * turned down before `fetch` is called. The other tests fix the clock, break or stall the line, or
 * cancel. Stubs and fake timers are undone after each test, so the cases don't depend on their
 * order.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { testZurAzirConnection } from './connection-test';
import type { ProviderId } from './registry';
import type { ApiTestResult } from './test-answers';

const key = 'clé-secrète-123';

/**
 * A string goes out as it is, so '<html>' arrives as a body that isn't JSON; anything else is
 * serialised first. The returned mock lets a test look at the calls.
 */
function answer(body: unknown, status = 200) {
  // The unused parameters give `mock.calls` its types; without them `calls[0][1]` further down
  // would not type-check.
  const fetching = vi.fn(async (_url: string, _request?: RequestInit) => {
    const text = typeof body === 'string' ? body : JSON.stringify(body);
    // Built anew for each call, because the body of a `Response` can be read only once.
    return new Response(text, { status });
  });
  vi.stubGlobal('fetch', fetching);
  return fetching;
}

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const apple = { ticker: 'AAPL', name: 'Apple Inc' };
const account = { apiRequests: 5, dailyRateLimit: '100000', subscriptionType: 'monthly' };
/**
 * Columns and rows stand apart, so a cell gets its meaning from its position: 'AAPL' is the second
 * cell and belongs to the column called `name`. With `table('name')` the same row holds no ticker,
 * and the result drops to 'limited'.
 */
const table = (name: string) => ({
  datatable: { columns: [{ name: 'date' }, { name }], data: [['', 'AAPL']] },
});

// A row without a last item expects `kind` to be undefined. The HTTP status alone doesn't decide:
// 'Invalid API KEY' with status 200 is an authentication error, and a 500 that speaks of a
// subscription is 'entitlement', not 'http'.
test.each<[string, ProviderId, number, unknown, ApiTestResult['status'], string?]>([
  ['the profile asked for', 'finnhub', 200, apple, 'verified'],
  ['a harmless message', 'finnhub', 200, { ...apple, message: 'Bienvenue' }, 'verified'],
  ['another profile', 'finnhub', 200, { ...apple, ticker: 'MSFT' }, 'limited', 'unverified'],
  ['a quota in figures written as text', 'eodhd', 200, account, 'verified'],
  ['a quota of nothing', 'eodhd', 200, { ...account, dailyRateLimit: 0 }, 'limited', 'quota'],
  ['an empty account', 'eodhd', 200, {}, 'limited', 'unverified'],
  ['a list with the profile', 'fmp', 200, [{ symbol: 'AAPL', companyName: 'Apple' }], 'verified'],
  ['the sample', 'nasdaqDataLink', 200, table('ticker'), 'verified'],
  ['a sample without tickers', 'nasdaqDataLink', 200, table('name'), 'limited', 'unverified'],
  ['an unreadable refusal', 'finnhub', 401, '<html>', 'error', 'authentication'],
  ['an unreadable answer', 'finnhub', 200, '<html>', 'error', 'format'],
  ['a refused key with status 200', 'fmp', 200, { message: 'Invalid API KEY' }, 'error', 'authentication'],
  [
    'a quota that recommends a premium plan',
    'fmp',
    200,
    { Note: 'rate limit: go premium' },
    'limited',
    'quota',
  ],
  [
    'a failure that speaks of the plan',
    'fmp',
    500,
    { error: 'Subscription ended' },
    'limited',
    'entitlement',
  ],
  ['a plain failure', 'fmp', 500, {}, 'error', 'http'],
  [
    'a code of refused rights',
    'nasdaqDataLink',
    200,
    { quandl_error: { code: 'QEPx04' } },
    'limited',
    'entitlement',
  ],
  ['an error without known words', 'eulerpool', 200, { errors: [{ message: 'oops' }] }, 'error', 'provider'],
])('%s', async (_case, id, status, body, expected, kind) => {
  answer(body, status);
  const result = await testZurAzirConnection(id, { apiKey: key });
  expect([result.status, result.kind]).toEqual([expected, kind]);
});

test.each<[string, ProviderId, Record<string, string>, string]>([
  ['no key', 'eodhd', { apiKey: ' ' }, 'Clé API manquant.'],
  ['a line break', 'eodhd', { apiKey: 'a\nb' }, 'Clé API invalide.'],
  ['a key as long as a page', 'eodhd', { apiKey: 'a'.repeat(4097) }, 'Clé API invalide.'],
  ['the key of the examples', 'eodhd', { apiKey: 'YOUR_API_KEY' }, 'Utilise ta clé personnelle'],
  [
    'user zero',
    'quantconnect',
    { userId: '0', token: key },
    'L’identifiant QuantConnect doit être un entier',
  ],
  ['a provider without a test', 'finviz', {}, 'Fournisseur non pris en charge.'],
])('%s sends nothing', async (_case, id, credentials, message) => {
  // This answer would verify a Finnhub profile, so a request that slipped out would be recorded by
  // the mock instead of failing on the network.
  const fetching = answer(apple);
  expect((await testZurAzirConnection(id, credentials)).message).toContain(message);
  expect(fetching).not.toHaveBeenCalled();
});

test('QuantConnect gets a digest, never the token', async () => {
  // Only `Date` is faked, so real timers keep running. The 999 ms show that the timestamp is cut
  // to whole seconds: rounding would give 1700000001.
  vi.useFakeTimers({ now: 1_700_000_000_999, toFake: ['Date'] });
  const fetching = answer({ success: true });
  expect(await testZurAzirConnection('quantconnect', { userId: '42', token: 'abc' })).toMatchObject({
    status: 'verified',
  });
  const { headers } = fetching.mock.calls[0][1]! as { headers: Record<string, string> };
  expect(headers.Timestamp).toBe('1700000000');
  // SHA-256 of "abc:1700000000".
  expect(atob(headers.Authorization.slice(6))).toBe(
    '42:bd3c65e40382f265264d55f094fd93b4fc17091e094df758b8eb909bb0127b26',
  );
});

test('a broken line, a cancelled test and a late answer are told in fixed words', async () => {
  vi.stubGlobal('fetch', async () => {
    throw new Error(`failed: https://x?token=${key}`);
  });
  const run = (options?: object) => testZurAzirConnection('finnhub', { apiKey: key }, options);
  expect((await run()).message).toMatch(/^Connexion impossible/);
  // This promise never settles and ignores the signal, so the test has to end by itself at its
  // time limit or on the cancel.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  expect((await run({ timeout: 5 })).kind).toBe('timeout');
  const cancel = new AbortController();
  const cancelled = run({ signal: cancel.signal });
  cancel.abort();
  expect((await cancelled).kind).toBe('aborted');
});

// The body fails while it is read, the text becomes empty and no payload can be parsed, so the
// status 401 decides alone. With a status of success the same failure would be thrown on and
// reported as a network error.
test('a 401 whose body never arrives is a refusal of the key', async () => {
  const body = new ReadableStream({ start: stream => stream.error(new TypeError('cut')) });
  vi.stubGlobal('fetch', async () => new Response(body, { status: 401 }));
  expect(await testZurAzirConnection('finnhub', { apiKey: key })).toMatchObject({ kind: 'authentication' });
});
