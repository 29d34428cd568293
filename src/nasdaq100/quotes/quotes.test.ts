/*
 * Checks quote sources against small inputs whose results can be worked out by hand: candles from
 * daily and minute bars, changes against the previous close, the choice of a source and the
 * reading of a relay's answer. The tests of the last two replace the global `chrome` and `fetch`,
 * so neither browser storage nor the network is touched, and the stubs are removed after each
 * test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ndxConstituents, ndxWeightStorageKey } from '../../market-time/nasdaq-roster';
import { calendarDay, dateText, inNewYork } from '../../market-time/time/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { stockChange } from './alpaca';
import { fetchNasdaqBiasQuotes, readNasdaqBiasFeed } from './bias-feed';
import { nasdaqMinuteCandles, nasdaqSessionCandles } from './candles';
import { estimatedFinvizPerformance, finvizNasdaqSnapshots } from './finviz-quotes';

afterEach(() => void vi.unstubAllGlobals());

const monday = Date.UTC(2026, 2, 2);
/**
 * Bars on consecutive calendar dates, weekends included. Bar n opens at 100 + n, so an expected
 * open tells which bar it came from.
 */
const days = (count: number) =>
  Array.from({ length: count }, (_, index) => {
    const price = 100 + index;
    return {
      date: dateText(monday + index * calendarDay),
      o: price,
      h: price + 2,
      l: price - 2,
      c: price + 1,
    };
  });

test('sessions make a day and five of them a week, each against the time before', () => {
  const after = (count: number) => nasdaqSessionCandles(days(count), monday + 20 * calendarDay);
  expect(after(1)).toMatchObject({ day: { o: 100, c: 101 } });
  expect(after(1).day).not.toHaveProperty('reference');
  expect(after(9).week).not.toHaveProperty('reference');
  // The last five of twelve bars open at 107 to 111, hence the low of 105 and the high of 113. The
  // five before open at 102 to 106, hence 108 and 100. Bars go by count, so those dated on a
  // weekend belong too.
  expect(after(12)).toMatchObject({
    day: { o: 111, reference: { h: 112, l: 108 } },
    week: { o: 107, h: 113, l: 105, c: 112, reference: { h: 108, l: 100 } },
  });
  const beforeOpen = inNewYork(monday + calendarDay, 9 * 60);
  expect(nasdaqSessionCandles([...days(2), { ...days(1)[0], date: '2026-02-30' }], beforeOpen).day?.o).toBe(
    100,
  );
});

test('minutes make candles as far as they reach', () => {
  const minute = 60_000;
  const rows = Array.from({ length: 45 }, (_, index) => ({
    time: index * minute,
    o: 100,
    h: 101 + index,
    l: 99,
    c: 100,
  }));
  const candles = nasdaqMinuteCandles(rows, 45.5 * minute, { start: 0, end: 45 * minute });
  expect(Object.keys(candles)).toEqual(['5', '15', '30']);
  // Rows 30 to 44 reach 101 + 44 = 145, and rows 15 to 29 before them 130. A reference for 30
  // minutes would take 60 rows.
  expect(candles[15]).toMatchObject({ h: 145, start: 30 * minute, reference: { h: 130, l: 99 } });
  expect(candles[30]).not.toHaveProperty('reference');
});

test('a Finviz quote carries its changes; a rounded per cent only tells about the dollars', () => {
  expect(estimatedFinvizPerformance(110, 10)).toEqual({ percent: 10, changeUsd: 10, usdApproximate: true });
  expect(estimatedFinvizPerformance(110, -100)).toBeUndefined();
  const [change] = [{ percent: 1, changeUsd: 1, referencePrice: 1, start: 0, end: 1, source: '' }];
  const quotes = finvizNasdaqSnapshots(
    {
      source: 'Finviz',
      fetchedAt: 7,
      quotes: [{ symbol: 'A', price: 110, previousClose: 100, changePct: 9 }],
    },
    new Map([['B', { 5: change }]]),
  );
  // The per cent comes from 110 against the close of 100, not from the 9 sent along. The time is
  // that of fetching, which `tradeTime: false` marks.
  expect(quotes.get('A')).toMatchObject({
    percent: 10,
    time: 7,
    tradeTime: false,
    rollingReturns: { regular: { changeUsd: 10 } },
  });
  expect(quotes.get('B')).toEqual({ rollingReturns: { 5: change } });
});

test('an evening trade is measured against the close of the day before', () => {
  const bar = (date: string, c: number) => ({ t: `${date}T05:00:00Z`, o: 1, h: 1, l: 1, c });
  // This is 20:00 on 3 March in New York, the date of `dailyBar`, so the close before is the 100
  // of `prevDailyBar` and not 108.
  const latestTrade = { t: '2026-03-04T01:00:00Z', p: 110 };
  const snapshot = { latestTrade, prevDailyBar: bar('2026-03-02', 100), dailyBar: bar('2026-03-03', 108) };
  expect(stockChange(snapshot)).toMatchObject({ price: 110, change: 10, percent: 10 });
});

// Each case gives the session storage, the stored choice and the expected source. A relay session
// wins over no choice and over Finviz, but not over Google or a relay code stored with the choice.
test.each([
  [{}, {}, undefined],
  [{ ibkrRelaySession: 'r' }, {}, { provider: 'ibkr', code: 'r' }],
  [{ ibkrRelaySession: 'r' }, { provider: 'finviz' }, { provider: 'ibkr', code: 'r' }],
  [{ ibkrRelaySession: 'r' }, { provider: 'ibkr', code: 'own' }, { provider: 'ibkr', code: 'own' }],
  [{ ibkrRelaySession: 'r' }, { provider: 'google' }, { provider: 'google' }],
])('the source of the leaders is chosen: %#', async (session, preference, auth) => {
  const entries = ndxConstituents.map(([symbol, , weight]) => [symbol, weight]);
  const stored = {
    nasdaq100Alpaca: 'provider' in preference ? preference : undefined,
    [ndxWeightStorageKey]: { entries },
  };
  vi.stubGlobal('chrome', {
    storage: { session: createMemoryArea(session), local: createMemoryArea(stored) },
  });
  const feed = await readNasdaqBiasFeed();
  expect(feed.auth).toEqual(auth);
  expect(feed.weights?.size).toBe(101);
});

test('the relay is believed only when it answers as one', async () => {
  const quote = { price: 10, time: Date.UTC(2026, 2, 6, 20), mode: 3, percent: null, change: 1 };
  // The stub reads `reply` at each request, so a new value changes the next answer. MSFT is left
  // out for its price of 0.
  let reply: unknown = { connected: true, quotes: { AAPL: quote, MSFT: { ...quote, price: 0 } } };
  vi.stubGlobal('fetch', async () => Response.json(reply));
  const read = () => fetchNasdaqBiasQuotes(['AAPL', 'MSFT'], { provider: 'ibkr', code: 'r' }, 0);
  expect([...(await read())]).toMatchObject([['AAPL', { feed: 'Différé', percent: undefined }]]);
  reply = { connected: false, quotes: {} };
  expect((await read()).size).toBe(0);
  reply = { quotes: {} };
  await expect(read()).rejects.toThrow('Réponse inattendue');
});
