import { afterEach, expect, test, vi } from 'vitest';
import type { StorageArea } from '../../../shell/host';
import { ServiceError } from '../../../shell/net/service-error';
import { createCompanyRecords } from '../../fundamentals/loading/store';
import { replayFundamentalRecords } from '../../fundamentals/replay/known-reports';
import { eodhdJson } from '../client';
import { createEodhdJournalFundamentals } from './collector';
import { parseEodhdFundamentals } from './record';
import { fetchEodhdFundamentals } from './source';

/**
 * Lies after all the filing dates below, so a record parsed at this time may use all three
 * quarters.
 */
const now = Date.parse('2025-09-01T12:00Z');
const quarterly = {
  '2025-06-30': { filing_date: '2025-07-15', totalRevenue: '120', netIncome: '30' },
  '2025-03-31': { filing_date: '2025-04-20', totalRevenue: '110', netIncome: '11' },
  '2024-06-30': { filing_date: '2024-07-15', totalRevenue: '100', netIncome: '20' },
};
/**
 * `books` is the currency of the statements, while the listing stays in USD. Of the three links
 * only the first leads to the SEC: the second merely starts with its name, and in the third the
 * text before the @ is a user name and the host is `other.test`.
 */
const payload = (Code = 'AAPL', books = 'USD') => ({
  General: { Code, Exchange: 'Nasdaq', CurrencyCode: 'USD' },
  Highlights: { PERatio: 30 },
  Financials: { Income_Statement: { currency_symbol: books, quarterly } },
  InsiderTransactions: ['www.sec.gov', 'www.sec.gov.other.test', 'sec.gov@other.test'].map(site => ({
    date: '2025-08-01',
    secLink: `https://${site}/form`,
  })),
});

afterEach(() => void vi.unstubAllGlobals());

test('a record holds no later filing, no foreign amount and no link that only looks like the SEC', () => {
  // This is 16:00 in New York on the very day the June quarter was filed. That quarter doesn't
  // count yet, so the net income is the 11 of March.
  const early = parseEodhdFundamentals(payload(), 'AAPL', Date.parse('2025-07-15T20:00Z'));
  expect(early.values.netIncome).toBe(11);
  expect(early.reports!.quarterly!.map(({ period }) => period)).toEqual(['2025-03-31', '2024-06-30']);
  // With books in EUR and a listing in USD the net income is left out; the price/earnings ratio
  // doesn't come from the statements and stays.
  const foreign = parseEodhdFundamentals(payload('AAPL', 'EUR'), 'AAPL', now);
  expect(foreign.values).toEqual({ pe: 30 });
  expect(foreign.insiders!.map(({ link }) => link)).toEqual([
    'https://www.sec.gov/form',
    undefined,
    undefined,
  ]);
  expect(() => parseEodhdFundamentals(payload('MSFT'), 'AAPL', now)).toThrow('symbole américain différent');
});

test('a quarter that ends some days before its month keeps its earnings per share', () => {
  const reports = (date: string) => {
    const Earnings = { History: { [date]: { date, epsActual: '2.18' } } };
    return parseEodhdFundamentals({ ...payload(), Earnings }, 'AAPL', now).reports!.quarterly!;
  };
  // 2 July is two days from the quarter's end on 30 June and is matched to it; 31 May is too far
  // from any quarter.
  expect(reports('2025-07-02').map(({ eps }) => eps)).toEqual([2.18, undefined, undefined]);
  expect(reports('2025-05-31').map(({ eps }) => eps)).toEqual([undefined, undefined, undefined]);
});

test('a replay learns of a report at midnight in New York after its filing, and of no later ratio', () => {
  const maps = [new Map([['AAPL', parseEodhdFundamentals(payload(), 'AAPL', now)]])];
  const at = (time: number, horizon: 'short' | 'medium' | 'long' = 'short') =>
    replayFundamentalRecords(maps, horizon, time).get('AAPL');
  // New York is four hours behind UTC in July, so this is the start of the day after the filing.
  const midnight = Date.parse('2025-07-16T04:00Z');
  // Until then March is the latest report: 11 / 110 gives the margin of 0.1. From midnight June
  // counts against the June before: 120 / 100 - 1 = 0.2 for revenue and 30 / 20 - 1 = 0.5 for
  // earnings.
  expect(at(midnight - 1)!.values).toEqual({ revenue: 110, netIncome: 11, profitMargin: 0.1 });
  expect(at(midnight)!.values).toMatchObject({ revenueGrowth: expect.closeTo(0.2), earningsGrowth: 0.5 });
  // The ratio has no filing date, so it is known only from the moment the record was read, and
  // only over the short horizon.
  expect([at(now - 1), at(now), at(now, 'medium')].map(one => one!.values.pe)).toEqual([
    undefined,
    30,
    undefined,
  ]);
  expect(at(now, 'long')).toBeUndefined();
});

// A 402 means a spent quota for `news`, but missing rights for fundamentals and the marketplace
// route. The lower-case symbol fails the route check before any request is sent.
test.each([
  ['fundamentals', 429, { kind: 'quota', retryAt: now + 60_000 }],
  ['fundamentals', 402, { kind: 'rights' }],
  ['fundamentals', 404, { kind: 'invalid' }],
  ['fundamentals', 200, { kind: 'quota' }],
  ['news', 402, { kind: 'quota' }],
  ['mp/unicornbay/options/contracts', 402, { kind: 'rights' }],
  ['eod/aapl.US', 200, { kind: 'invalid' }],
])('%s answered with %d fails as %o, without the provider’s words', async (route, status, failure) => {
  const token = 'secret-key';
  // The word "limit" turns even an HTTP 200 into a quota failure, and the key in the text shows
  // whether the provider's words leak into the message.
  const body = JSON.stringify({ message: `limit for ${token}` });
  vi.stubGlobal('fetch', async () => new Response(body, { status, headers: { 'Retry-After': '30' } }));
  const asked =
    route === 'fundamentals'
      ? fetchEodhdFundamentals('AAPL', { token, now })
      : eodhdJson(route, {}, { token });
  await expect(asked).rejects.toMatchObject({ ...failure, message: expect.not.stringContaining(token) });
});

test('the collection takes the journal over only with a record, keeps what came and resumes', async () => {
  const stored: Record<string, unknown> = { nasdaqFundamentalHeatmapV1: { provider: 'sec', rate: 5 } };
  const area = {
    get: async () => stored,
    set: async (values: object) => Object.assign(stored, values),
    onChanged: { addListener() {} },
  };
  const records = createCompanyRecords(area as unknown as StorageArea);
  // The number of answers left before the quota failure; each run of the collector draws on it.
  let allowance = 0;
  const collect = createEodhdJournalFundamentals(records, new AbortController().signal, {
    ask: async () => true,
    credential: async () => 'key',
    spacing: 0,
    async fetch(symbol) {
      if (allowance-- <= 0) throw new ServiceError('quota', 'Quota.');
      // For TSLA the code doesn't match, so parsing fails as `invalid`; the collector passes over
      // that company and goes on.
      return parseEodhdFundamentals(payload(symbol === 'TSLA' ? 'OTHER' : symbol), symbol);
    },
  });
  expect(await collect()).toMatchObject({ loaded: 0, message: 'Quota.' });
  // No record came, so the journal keeps its former source.
  expect(records.provider).toBe('sec');
  allowance = 3;
  await collect();
  expect(records.of('eodhd').size).toBe(3);
  expect(stored.nasdaqFundamentalHeatmapV1).toEqual({ provider: 'eodhd', rate: 5 });
  // The three fresh records are not asked for again, which leaves 98 of 101 companies. TSLA gives
  // no record, so 3 + 97 makes 100.
  allowance = 98;
  expect((await collect())!.message).toBe('Fondamentaux EODHD · 100/101 titres dans le Journal.');
});
