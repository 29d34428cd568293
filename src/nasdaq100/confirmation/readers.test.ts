import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { macroMarketSnapshot, setupMacroMarkets } from './index-quotes';
import { setupNasdaqLeadersBias } from './leaders-reader';

const open = Date.parse('2026-03-05T11:00-05:00');
const session: Record<string, unknown> = {};
let listeners: ((changes: object, area: string) => void)[];
let answer: (path: string) => Response;
let asked: string[];

beforeEach(() => {
  vi.useFakeTimers({ now: open });
  listeners = [];
  asked = [];
  session.ibkrRelaySession = 'code';
  vi.stubGlobal('chrome', {
    storage: {
      session: { get: async () => session },
      local: { get: async () => ({}) },
      onChanged: { addListener: (listener: (typeof listeners)[number]) => listeners.push(listener) },
    },
  });
  vi.stubGlobal('fetch', async (address: string) => {
    const { pathname } = new URL(address);
    asked.push(pathname);
    return answer(pathname);
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** All companies with the same change over the last quarter of an hour. */
function companiesReply(now: number, percent: number): Response {
  const span = { o: 1, h: 1, l: 1, c: 1, start: now - 15 * 60_000, end: now, percent };
  const quote = { price: 100, time: now, mode: 1, percent, candles: { 15: span } };
  const quotes = Object.fromEntries(ndxConstituents.map(([symbol]) => [symbol, quote]));
  return Response.json({ connected: true, quotes });
}

const settle = () => vi.advanceTimersByTimeAsync(0);

test('the companies are asked for every 30 s of the session, and a failure keeps what is known', async () => {
  const update = vi.fn();
  const leaders = setupNasdaqLeadersBias(update);
  answer = () => companiesReply(Date.now(), 0.4);
  expect(leaders.read(Date.parse('2026-03-05T09:29:59-05:00'))).toBeUndefined();
  expect(asked).toEqual([]);

  expect(leaders.read(open)).toBeUndefined();
  leaders.read(open);
  await settle();
  expect(asked).toHaveLength(1);
  expect(update).toHaveBeenCalledTimes(1);
  expect(leaders.read(open)).toMatchObject({ direction: 1, rows: { length: 10 } });

  answer = () => new Response('', { status: 500 });
  const readAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    const reading = leaders.read(Date.now());
    await settle();
    return reading;
  };
  expect(await readAfter(30_000)).toMatchObject({ direction: 1 });
  await readAfter(59_000);
  expect(asked).toHaveLength(2);
  expect(await readAfter(5 * 60_000)).toBeUndefined();
  expect(asked).toHaveLength(3);

  // Another source starts everything anew.
  answer = () => companiesReply(Date.now(), -0.4);
  for (const listener of listeners) listener({ nasdaq100Alpaca: {} }, 'local');
  await readAfter(0);
  expect(leaders.read(Date.now())).toMatchObject({ direction: -1 });
});

test('companies whose answer stops half-way are asked for again', async () => {
  const limit = vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => {
    const control = new AbortController();
    setTimeout(() => control.abort(new DOMException('', 'TimeoutError')), ms);
    return control.signal;
  });
  const leaders = setupNasdaqLeadersBias(() => {});
  answer = () => new Response(new ReadableStream({ start: body => body.enqueue(new Uint8Array(9)) }));
  leaders.read(open);
  await vi.advanceTimersByTimeAsync(9000);
  answer = () => companiesReply(Date.now(), 0.4);
  await vi.advanceTimersByTimeAsync(60_000);
  leaders.read(Date.now());
  await settle();
  expect(leaders.read(Date.now())).toMatchObject({ direction: 1 });
  limit.mockRestore();
});

test('the indices tell how live they are, and an outage is told in their place', async () => {
  const quote = { price: 18.25, time: open - 1000, mode: 1, secType: 'IND', symbol: 'VIX' };
  const markets = setupMacroMarkets(() => {});
  answer = () =>
    Response.json({ connected: true, quotes: { VIX: { ...quote, timeBasis: 'exchange' } }, errors: {} });
  expect(markets.read(open).text).toContain('vérification des données');
  await settle();
  expect(markets.read(open).text).toBe(
    'Indices IBKR · VIX 18,25 · temps réel · horodatage marché | Dollar Index DXY · cotation indisponible',
  );
  answer = () => Promise.reject(new TypeError('Failed to fetch')) as never;
  await vi.advanceTimersByTimeAsync(15_000);
  markets.read(Date.now());
  await settle();
  expect(markets.read(Date.now())).toEqual({ text: 'Indices IBKR indisponibles.', speech: '' });

  const told = (more: object, connected = true, late = 0) =>
    macroMarketSnapshot({ connected, quotes: { VIX: { ...quote, ...more } } }, open + late).text;
  expect(told({ mode: 3 })).toContain('VIX 18,25 · différé · horodatage de réception');
  expect(told({ mode: 3 }, true, 90_000)).toContain('périmé · différé');
  expect(told({}, false)).toContain('TWS déconnecté · temps réel');
  expect(told({ secType: 'CASH' })).toContain('VIX · cotation indisponible');
  expect(told({ time: open + 1 })).toContain('VIX · cotation indisponible');
});
