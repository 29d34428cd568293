import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { ensureSecPublicAccess, secUserAgent } from './access';
import { createSecFundamentalSource, parseSECTickers } from './source';

const directory = { 0: { ticker: 'BRK.B', cik_str: 5, title: 'B' }, 1: { ticker: 'AAPL', cik_str: 7 } };
const revenue = { val: 9, start: '2024-01-01', end: '2024-12-31', filed: '2025-02-01', form: '10-K' };
const company = (cik: number) => ({ cik, facts: { 'us-gaap': { Revenues: { units: { USD: [revenue] } } } } });
const userAgent = 'Quorvantelis/1 moi@exemple.ca';

let answer: (address: string) => Response;
const starts: number[] = [];
const fetcher = vi.fn(async (address: string) => {
  starts.push(Date.now());
  return answer(address);
});
const updateSessionRules = vi.fn(async () => {});

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2025-03-01') });
  starts.length = 0;
  fetcher.mockClear();
  answer = address =>
    Response.json(address.includes('tickers') ? directory : company(Number(address.match(/CIK(\d+)/)![1])));
  const granted = async () => true;
  vi.stubGlobal('chrome', {
    storage: { local: createMemoryArea() },
    permissions: { contains: granted, request: granted },
    runtime: { id: 'a'.repeat(32), getManifest: () => ({ version: '2.1' }) },
    declarativeNetRequest: { updateSessionRules },
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('requests leave one after another, a second apart, also past a failure', async () => {
  const source = createSecFundamentalSource({ fetcher });
  const results = Promise.allSettled(
    ['BRK-B', 'NONE', 'aapl'].map(symbol => source.fetch(symbol, { userAgent })),
  );
  await vi.advanceTimersByTimeAsync(10_000);
  expect((await results).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(starts.map(time => time - starts[0])).toEqual([0, 1000, 2000]);

  // Another window finds the directory in the storage.
  const second = createSecFundamentalSource({ fetcher }).fetch('AAPL', { userAgent });
  await vi.advanceTimersByTimeAsync(2000);
  expect(await second).toMatchObject({ values: { revenue: 9 } });
  expect(fetcher).toHaveBeenCalledTimes(4);
});

test.each([
  [403, undefined, 'rights', 0],
  [404, undefined, 'invalid', 0],
  [500, undefined, 'network', 0],
  [429, '5', 'quota', 60],
  [429, '120', 'quota', 120],
])('the status %s with the wait %s is a failure of the kind %s', async (status, wait, kind, seconds) => {
  answer = () => new Response('', { status, headers: wait ? { 'Retry-After': wait } : {} });
  const source = createSecFundamentalSource({ fetcher });
  const retryAt = seconds ? Date.now() + seconds * 1000 : undefined;
  const load = () => source.fetch('AAPL', { userAgent, cik: '7' });
  await expect(load()).rejects.toMatchObject({ kind, ...(retryAt && { retryAt }) });
  if (!retryAt) return;
  await expect(load()).rejects.toMatchObject({ kind, retryAt });
  expect(fetcher).toHaveBeenCalledTimes(1);
});

test('a file that stops half-way ends with its time or with the trader’s pause, and the next one comes', async () => {
  const good = answer;
  answer = () => new Response(new ReadableStream({ start: file => file.enqueue(new Uint8Array(9)) }));
  const source = createSecFundamentalSource({ fetcher });
  const load = (signal?: AbortSignal) => source.fetch('AAPL', { userAgent, cik: '7', signal });
  const late = expect(load()).rejects.toThrow('SEC : délai de réponse dépassé');
  await vi.advanceTimersByTimeAsync(20_000);
  await late;

  const trader = new AbortController();
  const paused = expect(load(trader.signal)).rejects.toBe('Pause');
  await vi.advanceTimersByTimeAsync(1000);
  trader.abort('Pause');
  await paused;

  answer = good;
  const next = load();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await next).toMatchObject({ values: { revenue: 9 } });
});

test('the directory is read in both of its forms, and another company’s file is refused', async () => {
  const columns = {
    fields: ['cik', 'name', 'ticker'],
    data: [
      [5, 'B', 'BRK-B'],
      [0, 'X', 'X'],
      [7, '', 'A'.repeat(16)],
    ],
  };
  expect([...parseSECTickers(columns)]).toEqual([['BRK-B', { cik: '0000000005', name: 'B' }]]);
  answer = () => Response.json(company(9));
  const load = createSecFundamentalSource({ fetcher }).fetch('AAPL', { userAgent, cik: 'CIK7' });
  await expect(load).rejects.toThrow('CIK reçu différent');
});

test('the SEC hears who asks, and only a sound address is a contact', async () => {
  expect(await ensureSecPublicAccess(' moi+sec@exemple.ca ')).toBe('Quorvantelis/2.1 moi+sec@exemple.ca');
  expect(updateSessionRules.mock.lastCall).toMatchObject([
    { removeRuleIds: [36201], addRules: [{ id: 36201 }] },
  ]);
  for (const contact of ['', 'moi', 'moi@-exemple.ca', 'moi@exemple.c', `${'a'.repeat(250)}@b.ca`])
    expect(() => secUserAgent(contact)).toThrow('courriel');
});
