/*
 * Drives requests through the client, from waiting for a turn to reading the answer, against a
 * faked clock, a stubbed `fetch` and storage in memory. Time stands still until a test advances
 * it, so gaps and block times can be checked to the millisecond. Where a wait is involved, the
 * request is started first, then the timers are advanced, and only then is the promise awaited.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../shell/storage/memory-area.fixture';
import {
  alphaVantageError,
  alphaVantageJson,
  alphaVantageText,
  resetAlphaVantageLimit,
} from './alpha-vantage-client';

const start = Date.parse('2026-03-06T15:00:00Z');
const answers = vi.fn<(url: string, request: RequestInit) => Promise<Response>>();
let storage = createMemoryArea();
let options = { credential: ' cle ', storage };

beforeEach(() => {
  vi.useFakeTimers({ now: start });
  vi.stubGlobal('fetch', answers);
  answers.mockReset().mockImplementation(async () => new Response('{"data":[]}'));
  // The stored zeros keep the tests apart: without a valid budget in storage the client falls back
  // on its module variable `known`, which outlives a test and could bring along an earlier block.
  storage = createMemoryArea({ alphaVantageRequestBudgetV1: { last: 0, blockedUntil: 0 } });
  options = { credential: ' cle ', storage };
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Attaches the rejection handler at once, so a request that fails while the timers advance causes
 * no unhandled rejection. A fulfilled request gives undefined.
 */
const failure = (request: Promise<unknown>) =>
  request.then(
    () => undefined,
    error => error,
  );

test('requests of one moment leave two seconds apart, with the trimmed key last', async () => {
  const sent: number[] = [];
  answers.mockImplementation(async () => {
    sent.push(Date.now() - start);
    return new Response('{}');
  });
  const both = Promise.all([
    alphaVantageJson({ function: 'CPI', apikey: 'autre', interval: undefined }, options),
    alphaVantageJson({ function: 'CPI' }, options),
  ]);
  // The first request finds `last` at 0 and leaves at once; the second finds it at `start` and
  // pauses for 2000 ms, which 2500 ms covers.
  await vi.advanceTimersByTimeAsync(2500);
  await both;
  expect(sent).toEqual([0, 2000]);
  expect(answers.mock.calls[0][0]).toMatch(/\/query\?function=CPI&apikey=cle$/);
});

test('a clock that was set back holds nobody up', async () => {
  // A day ahead would mean a wait of 86,402,000 ms; the cap at the spacing makes it 2000.
  await storage.set({ alphaVantageRequestBudgetV1: { last: start + 86_400_000, blockedUntil: 0 } });
  const request = alphaVantageJson({}, options);
  await vi.advanceTimersByTimeAsync(2000);
  await expect(request).resolves.toEqual({ data: [] });
});

// Thirty seconds are raised to the minimum of one minute, 7200 seconds are kept, and a missing
// header means an hour.
test.each([
  ['30', 60_000],
  ['7200', 7_200_000],
  [undefined, 3_600_000],
])(
  'HTTP 429 with Retry-After %s blocks every request until then or until the reset',
  async (header, wait) => {
    answers.mockResolvedValueOnce(
      new Response('', { status: 429, headers: header ? { 'Retry-After': header } : {} }),
    );
    expect(await failure(alphaVantageJson({}, options))).toMatchObject({
      kind: 'quota',
      retryAt: start + wait,
    });
    // This refusal comes from the stored block before any fetch, hence the single call below.
    expect(await failure(alphaVantageJson({}, options))).toMatchObject({
      kind: 'quota',
      retryAt: start + wait,
    });
    expect(answers).toHaveBeenCalledTimes(1);
    await resetAlphaVantageLimit({ storage });
    const next = alphaVantageJson({}, options);
    // The reset lifts the block but keeps `last`, so the usual gap still applies.
    await vi.advanceTimersByTimeAsync(2000);
    await expect(next).resolves.toEqual({ data: [] });
  },
);

test('a request that waits too long for its turn fails and sends nothing', async () => {
  answers.mockImplementationOnce(
    () => new Promise(resolve => setTimeout(() => resolve(new Response('{}')), 25_000)),
  );
  // The first request holds the lock for 25 s, within its own 60 s. The default 20 s of the second
  // also run while it waits for the lock, so it ends before its turn.
  const first = alphaVantageJson({}, { ...options, timeout: 60_000 });
  const second = failure(alphaVantageJson({}, options));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await second).toMatchObject({ name: 'TimeoutError', message: 'Délai Alpha Vantage dépassé.' });
  await first;
  expect(answers).toHaveBeenCalledTimes(1);
});

test('without a key nothing is sent and nothing is counted', async () => {
  expect(await failure(alphaVantageJson({}, { storage, credential: async () => '  ' }))).toMatchObject({
    kind: 'rights',
    code: 'key',
  });
  expect(await storage.get()).toEqual({ alphaVantageRequestBudgetV1: { last: 0, blockedUntil: 0 } });
});

test('a file is text; JSON in its place is a message or no file', async () => {
  const read = async (body: string) => {
    answers.mockResolvedValueOnce(new Response(body));
    await resetAlphaVantageLimit({ storage });
    // With no gap, the requests can leave while the faked clock stands still.
    const request = failure(alphaVantageText({}, { ...options, spacingMs: 0 }));
    return (await request)?.message;
  };
  expect(await read('symbol,reportDate\n')).toBeUndefined();
  expect(await read(' {}')).toBe('Alpha Vantage n’a pas fourni de fichier CSV.');
  expect(await read('{"Information":"premium endpoint"}')).toMatch(/^Cette donnée nécessite/);
  expect(await read('{"Info')).toBe('Réponse Alpha Vantage illisible.');
});

// The second row matches both the quota and the premium pattern; the order of the refusals
// decides.
test.each([
  [{ Note: 'Our standard API call frequency is 5 calls' }, 'quota', undefined],
  [{ Information: 'We have detected your rate limit; subscribe to a premium plan' }, 'quota', undefined],
  [{ Information: 'This is a premium endpoint' }, 'rights', 'premium'],
  [{ Information: 'Please claim your free API key' }, 'rights', 'key'],
  [{ 'Error Message': 'the parameter apikey is invalid or missing' }, 'rights', 'key'],
  [{ 'Error Message': 'Invalid API call' }, 'invalid', undefined],
])('the message %o is %s', (answer, kind, code) => {
  expect(alphaVantageError(answer)).toMatchObject(code ? { kind, code } : { kind });
});

test('a table that only spells "Information" is a spent quota, and holds later requests back', async () => {
  answers.mockImplementation(async () => new Response('symbol,name,reportDate\r\nI,n,f,o,r,m,a\r\n'));
  // The first round fetches the table and stores a block of an hour; the second is refused by that
  // block.
  for (const _ of [1, 2]) {
    const failed = failure(alphaVantageText({ function: 'EARNINGS_CALENDAR' }, options));
    await vi.advanceTimersByTimeAsync(2500);
    expect(await failed).toMatchObject({ kind: 'quota' });
  }
  expect(answers).toHaveBeenCalledOnce();
});
