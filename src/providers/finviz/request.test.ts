/*
 * Checks the way of a request to Finviz: which addresses are accepted, how long a refusal makes it
 * wait, what is sent, how failures are sorted, and how windows share the budget. Fetchers answer
 * from memory and timers are fake, so that seconds of waiting pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { finvizAddress, finvizSiteOf } from './address';
import { finvizRetryAfter, requestFinviz } from './request';
import { createFinvizRequestBudget } from './request-budget';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const elite = finvizAddress('finvizElite', '/export/screener', { v: '152', auth: 'token-of-trader' });
const open = finvizAddress('finviz', '/stock', { t: 'AAPL' });
const auth = 'auth=token-of-trader';

// An address belongs to a site only in an exact form. The same parameters in another order, an
// extra one, a fragment, a login in the host part or plain http all give undefined.
test.each([
  [elite, 'finvizElite'],
  [open, 'finviz'],
  [`${finvizAddress('finvizElite', '/quote_export.ashx')}?t=AAPL&p=d&${auth}`, 'finvizElite'],
  [`${finvizAddress('finvizElite', '/quote_export.ashx')}?p=d&t=AAPL&${auth}`, undefined],
  [
    `${finvizAddress('finvizElite', '/api/quote')}?ticker=AAPL&instrument=stock&timeframe=i5&${auth}`,
    'finvizElite',
  ],
  [
    `${finvizAddress('finvizElite', '/api/quote')}?ticker=AAPL&instrument=stock&timeframe=d&${auth}`,
    undefined,
  ],
  [`${finvizAddress('finviz', '/api/quote')}?ticker=NQ&instrument=futures&timeframe=d`, 'finviz'],
  [`${finvizAddress('finviz', '/screener/stocks')}?v=111&t=AAPL%2cMSFT`, 'finviz'],
  [finvizAddress('finviz', '/news'), 'finviz'],
  [`${finvizAddress('finviz', '/news')}?`, undefined],
  [`${open}&token=1`, undefined],
  [`${elite}#top`, undefined],
  [finvizAddress('finviz', '/login'), undefined],
  [elite.replace('https:', 'http:'), undefined],
  ['https://finviz.com.evil.example/stock?t=AAPL', undefined],
  [open.replace('://', '://user:word@'), undefined],
  ['stock', undefined],
])('%s belongs to %s', (address, site) => {
  expect(finvizSiteOf(address)).toBe(site);
});

// The wait is rounded up and ends at 300 s; what can't be read or lies in the past gives 5. The
// clock stands half a second past midnight, so the date 11 s after midnight is 10.5 s away and
// gives 11.
test.each([
  ['120', 120],
  ['1.2', 2],
  ['900', 300],
  ['-3', 5],
  ['soon', 5],
  [undefined, 5],
  ['Wed, 01 Jan 2025 00:00:11 GMT', 11],
  ['Tue, 31 Dec 2024 00:00:00 GMT', 5],
])('an answer that says to retry after %s means %i s', (text, seconds) => {
  const headers = new Headers(text === undefined ? {} : { 'Retry-After': text });
  expect(finvizRetryAfter({ headers }, Date.UTC(2025, 0, 1, 0, 0, 0, 500))).toBe(seconds);
});

/**
 * Makes a new `Response` for each call, because a body can be read only once.
 */
const reply = (status: number, body = '', headers = {}) =>
  vi.fn(async () => new Response(body, { status, headers }));

test('a request tells nothing about the trader and gives the whole text, as often as asked', async () => {
  const fetcher = reply(200, 'Ticker');
  const answer = await requestFinviz(elite, { fetcher });
  // A plain `Response` would refuse the second `text()`, so the answer must keep the text it has
  // read.
  expect(await Promise.all([answer.text(), answer.text()])).toEqual(['Ticker', 'Ticker']);
  expect(fetcher).toHaveBeenCalledWith(
    elite,
    expect.objectContaining({
      credentials: 'omit',
      cache: 'no-store',
      redirect: 'error',
      referrerPolicy: 'no-referrer',
      headers: { Accept: 'text/csv' },
    }),
  );
});

// In the last case the body is empty: the announced 9 MiB alone make the request fail.
test.each([
  [429, { 'Retry-After': '30' }, { kind: 'quota', retryAfter: 30 }],
  [402, {}, { kind: 'rights' }],
  [500, {}, { kind: 'network' }],
  [200, { 'Content-Length': String(9 * 1024 * 1024) }, { kind: 'invalid' }],
])('status %i with %o fails as %o', async (status, headers, failure) => {
  await expect(requestFinviz(open, { fetcher: reply(status, '', headers) })).rejects.toMatchObject(failure);
});

test('a site that says nothing is given up, and so is a load whose caller leaves', async () => {
  // Never answers by itself; it only rejects with the signal's reason, as `fetch` does on an
  // abort.
  const silent = vi.fn(
    (_url: string, { signal }: RequestInit = {}) =>
      new Promise<Response>((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  );
  // The expectation is attached before the clock moves, otherwise the rejection would come while
  // nobody handles it.
  const late = expect(requestFinviz(open, { fetcher: silent })).rejects.toMatchObject({ kind: 'network' });
  await vi.advanceTimersByTimeAsync(8000);
  await late;

  const leaving = new AbortController();
  const left = expect(requestFinviz(open, { fetcher: silent, signal: leaving.signal })).rejects.toMatchObject(
    {
      name: 'AbortError',
      message: 'Chargement Finviz interrompu.',
    },
  );
  leaving.abort();
  await left;
});

test('all windows together start ten Elite requests in five seconds, and none while Finviz asks to wait', async () => {
  const area = createMemoryArea();
  // Two budgets over one area stand for two windows.
  const windows = [createFinvizRequestBudget(area), createFinvizRequestBudget(area)];
  let started = 0;
  const ask = (window: number) => windows[window].acquire().then(() => started++);
  for (let request = 0; request < 11; request++) void ask(request % 2);
  // The ten starts fall at 0 ms and leave the five-second span at 5000. At 4990 the eleventh still
  // waits, at 5010 it has gone.
  await vi.advanceTimersByTimeAsync(4990);
  expect(started).toBe(10);
  await vi.advanceTimersByTimeAsync(20);
  expect(started).toBe(11);

  // Asked at 5010 ms, the pause ends at 35,010. The checks at 34,910 and 35,110 lie on both sides
  // of it, and the refusal told to window 0 holds back window 1.
  await windows[0].defer(30);
  void ask(1);
  await vi.advanceTimersByTimeAsync(29_900);
  expect(started).toBe(11);
  await vi.advanceTimersByTimeAsync(200);
  expect(started).toBe(12);
});

test('a window without a shared storage counts for itself', async () => {
  const area = createMemoryArea();
  // Reading the area fails, so the budget falls back on its own count; the limit of ten must hold
  // there too.
  const budget = createFinvizRequestBudget({ ...area, get: () => Promise.reject(new Error('broken')) });
  let started = 0;
  for (let request = 0; request < 11; request++) void budget.acquire().then(() => started++);
  await vi.advanceTimersByTimeAsync(100);
  expect(started).toBe(10);
});
