/*
 * Checks how Finviz exports become quotes, when an index answer counts as fresh, and when the
 * quotes are next read. The parsers work on short CSV texts, and the one loader gets a fetcher
 * that answers from memory.
 */
import { expect, test } from 'vitest';
import { nextEtfPoll } from './feeds';
import { parseFinvizMarketIndicesCsv } from './market-indices';
import { loadFinvizNasdaqQuotes, normalizeFinvizLiveSymbols, parseFinvizLiveQuotesCsv } from './quotes';

const header = 'Ticker,Price,"Change, $",Change,Volume';
const read = (...rows: string[]) =>
  parseFinvizLiveQuotesCsv([header, ...rows].join('\n'), { symbols: ['AAPL', 'BRK.B'], fetchedAt: 5 }).quotes;

// A dash means that Finviz shows no value and leaves the field out; an unreadable or impossible
// value costs the whole row. As that row is the only one, the parser then throws.
test.each([
  ['BRK.B,412.5,1,-0.42%,"1,234"', { symbol: 'BRK-B', price: 412.5, changePct: -0.42, volume: 1234 }],
  ['AAPL,10,1,1.5 %,5', { symbol: 'AAPL', price: 10, changePct: 1.5, volume: 5 }],
  ['AAPL,10,1,-,-', { symbol: 'AAPL', price: 10 }],
  ['AAPL,10,1,-100%,5', undefined],
  ['AAPL,10,1,1%,"1234,5"', undefined],
  ['AAPL,0,1,1%,5', undefined],
])('the row %s gives %o', (row, quote) => {
  if (quote) expect(read(row)).toEqual([quote]);
  else expect(() => read(row)).toThrow('Aucune cotation');
});

test('a symbol that stands twice has no quote, and the others keep the order of the request', () => {
  expect(read('BRK-B,1,1,1%,5', 'AAPL,2,1,1%,5').map(({ price }) => price)).toEqual([2, 1]);
  // The second AAPL row is unreadable, yet it still takes the first one's quote away; only BRK-B
  // remains.
  expect(read('AAPL,2,1,1%,5', 'AAPL,2,1,broken,5', 'BRK-B,1,1,1%,5')).toHaveLength(1);
  expect(normalizeFinvizLiveSymbols(['brk.b', 'BRK-B'])).toEqual(['BRK-B']);
  expect(() => normalizeFinvizLiveSymbols(Array.from({ length: 11 }, (_, i) => `A${i}`))).toThrow(
    'un et dix',
  );
});

test('the export of the index tells more of each company', async () => {
  // The bare market cap is in millions: 3900000 becomes 3.9e12.
  const csv = [
    'Ticker,Company,Market Cap,Price,Change,Volume,Earnings Date,Prev Close,High,Low',
    'AAPL,Apple,3900000,200,-,10,2026-03-05 4:30:00 PM,198,190,201',
  ].join('\n');
  const fetcher = async () => new Response(csv);
  const { quotes, earnings } = await loadFinvizNasdaqQuotes('abcdef-012345', { symbols: ['AAPL'], fetcher });
  // A high below the low is no day.
  expect(quotes).toEqual([
    {
      symbol: 'AAPL',
      price: 200,
      volume: 10,
      company: 'Apple',
      earnings: '2026-03-05 4:30:00 PM',
      marketCap: 3.9e12,
      previousClose: 198,
    },
  ]);
  expect(earnings).toMatchObject([{ symbol: 'AAPL', kind: 'earnings', date: '2026-03-05' }]);
});

const received = Date.UTC(2026, 2, 5, 15, 0, 0);
// Two seconds of age pass and 31 don't; an `age` of 16, a stale cache or no headers at all leave
// the quote unverified.
test.each([
  [{ date: new Date(received - 2000).toUTCString() }, true],
  [{ date: new Date(received - 31_000).toUTCString() }, false],
  [{ date: new Date(received).toUTCString(), age: '16' }, false],
  [{ date: new Date(received).toUTCString(), 'x-cache': 'HIT, STALE' }, false],
  [{}, false],
])('an answer with the headers %o is fresh: %s', (headers, fresh) => {
  const csv = 'Ticker,Price,Change\nVIXY,48.1,2.5%\nSPY,600,1%\nUUP,28,-';
  const { quotes } = parseFinvizMarketIndicesCsv(csv, received, { headers: new Headers(headers) });
  expect(quotes).toMatchObject({ VIX: { symbol: 'VIXY', price: 48.1, freshnessVerified: fresh } });
  // A dash as the change is enough to leave UUP out here.
  expect(quotes.DXY).toBeUndefined();
});

/**
 * The fixed offset is New York's winter time, so the dates below must lie in winter.
 */
const newYork = (text: string) => Date.parse(`${text}-05:00`);
// Covers a weekend before a Monday holiday, the time before the opening, the open session, the
// evening, and the early close of 24 December, which leads past Christmas and the weekend.
test.each([
  ['2026-01-17T12:00', '2026-01-20T09:30'],
  ['2026-01-20T08:00', '2026-01-20T09:30'],
  ['2026-01-20T12:00', '2026-01-20T12:00'],
  ['2026-01-20T16:05', '2026-01-21T09:30'],
  ['2026-12-24T13:10', '2026-12-28T09:30'],
])('after %s the quotes are next read at %s', (from, next) => {
  expect(nextEtfPoll(newYork(from))).toBe(newYork(next));
});
