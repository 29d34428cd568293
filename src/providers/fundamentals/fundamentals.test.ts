/*
 * Follows company figures from loose text through parsing and merging into a record, then from the
 * record to a readable value, a formatted text and a colour. The cases run on small hand-made
 * records and share no state, so their order doesn't matter. Expected messages and labels are the
 * French ones shown to the trader, and a change of wording fails here too.
 */
import { expect, test } from 'vitest';
import { fundamentalNumber } from '../fundamental-number';
import { parseFundamentalImport } from './import-file';
import { mergeCompanyOverview, parseCompanyOverview } from './overview';
import { formatFundamental, fundamentalValue } from './reading';
import type { FundamentalsRecord } from './record';
import { fundamentalScale } from './scale';
import { sectorOf, sectorTitle } from './sector';
import { isCompanyRecord, isFreshRecord } from './stored-records';

/**
 * The fetch time is 0, so a later `now` handed to the freshness check is also the age of the
 * record.
 */
const record = (values: Record<string, number>, more: Partial<FundamentalsRecord> = {}) =>
  ({ schema: 1, symbol: 'AAPL', source: 'Test', fetchedAt: 0, currency: 'USD', values, ...more }) as const;

// A comma may be the decimal mark and a space may group thousands, but a text with both comma and
// point, a dangling point or a per cent sign gives undefined rather than a guess.
test.each([
  ['-0,5', -0.5],
  ['1 234,5', 1234.5],
  ['1e3', 1000],
  ['1.', undefined],
  ['1,234.5', undefined],
  ['12%', undefined],
  ['N/A', undefined],
])('the text %s is the number %s', (text, number) => {
  expect(fundamentalNumber(text)).toBe(number);
});

test('an overview keeps its numbers, and a message tells why there are none', () => {
  // EPS is absent and PERatio says None, so both values come from the second field name of their
  // metric. The lower-case currency and the thirtieth of February are dropped without refusing the
  // rest.
  const overview = { Symbol: 'AAPL', DilutedEPSTTM: '6,1', PERatio: 'None', TrailingPE: 30, Currency: 'usd' };
  expect(parseCompanyOverview({ ...overview, LatestQuarter: '2025-02-30' }, 'AAPL', 5)).toMatchObject({
    values: { eps: 6.1, pe: 30 },
    currency: undefined,
    latestQuarter: undefined,
  });
  // Wrapped in a function because toThrow has to make the call itself.
  const refusal = (payload: unknown) => () => parseCompanyOverview(payload, 'AAPL');
  // This note matches the quota words and the premium words alike; the order of the rules decides
  // for the quota.
  expect(refusal({ Note: 'call frequency; premium plans' })).toThrow('Quota');
  expect(refusal({ Information: 'Your API key is wrong' })).toThrow('Clé');
  // Symbols compare exactly, and without any message the catch-all refusal applies.
  expect(refusal({ Symbol: 'aapl', EPS: 1 })).toThrow('symbole différent');
  expect(refusal({ Symbol: 'AAPL', EPS: 'None' })).toThrow('Aucun ratio');
});

test('a poorer reading erases nothing', () => {
  const known = record({ pe: 20 }, { sector: 'Energy' });
  const next = record({}, { sector: 'Utilities', fetchedAt: 9 });
  // The new reading has no numbers, so the old values stay with their old fetch time of 0, not 9;
  // only the sector moves on.
  expect(mergeCompanyOverview(known, next)).toMatchObject({
    fetchedAt: 0,
    values: { pe: 20 },
    sector: 'Utilities',
  });
  expect(mergeCompanyOverview(known, record({ pe: 21 }))).toMatchObject({
    values: { pe: 21 },
    sector: 'Energy',
  });
});

// The order of the checks shows here: a P/E of 25 passes the ratio check and fails on the earnings
// behind it, while a P/E of -5 already stops at the ratio.
test.each([
  [record({ pe: 25 }, { valuationEps: -1 }), 'pe', 'N/S · BPA TTM nul ou négatif'],
  [record({ pe: -5, eps: -1 }), 'pe', 'N/S · ratio nul ou négatif non significatif'],
  [
    record({ marketCap: 5 }, { currency: 'EUR' }),
    'marketCap',
    'Devise EUR : non comparable sur l’échelle USD',
  ],
  [record({ revenue: -5 }), 'revenue', 'Valeur négative non comparable'],
  [record({}), 'pe', 'Valeur non fournie'],
])('a value that can’t be compared says why: %#', (company, metric, reason) => {
  expect(fundamentalValue(company, metric)).toEqual({ reason });
});

test.each([
  ['marketCap', 2.5e12, '2,50 T$ US'],
  ['marketCap', 9, '9,00$ US'],
  ['shares', 15.2e9, '15,20 G'],
  ['profitMargin', 0.015, '1,50 %'],
])('%s %s reads %s', (metric, value, text) => {
  // Non-breaking spaces become plain ones, so the table can be written with ordinary spaces.
  expect(formatFundamental(metric, value).replaceAll('\u00a0', ' ')).toBe(text);
});

test('colours spread over the values, and a giant doesn’t pale the others', () => {
  const colors = (metric: string, values: number[]) => {
    const scale = fundamentalScale(
      values.map(value => record({ [metric]: value })),
      metric,
    );
    return values.map(value => scale.color(value));
  };
  expect(colors('pe', [1, 2, 3])).toEqual([22, 34, 46].map(lightness => `hsl(210 64% ${lightness}%)`));
  // Equal values share one colour: 28 lies a quarter of the way from 22 to 46, the mean place of
  // the first two among three.
  expect(colors('pe', [1, 1, 3])[0]).toBe('hsl(210 64% 28%)');
  // The 50 is five hundred times its neighbours, yet -0.1 and 0.1 keep a clear red and green and 0
  // stays grey.
  const growth = colors('revenueGrowth', [0, -0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 50]);
  expect(growth.slice(0, 3)).toEqual(['#455269', 'hsl(352 61% 37%)', 'hsl(153 52% 37%)']);
});

test('the trader’s file is read with either separator, and a bad row spoils nothing', () => {
  const roster = new Set(['AAPL', 'MSFT']);
  // The byte order mark, the semicolons and the lower-case symbol are accepted. The second AAPL
  // row has no ratio and leaves the first one standing; TSLA is not in the roster.
  const csv = '\uFEFFSymbol;Currency;PERatio\naapl;USD;31,5\nAAPL;USD;\nTSLA;USD;9';
  expect([...parseFundamentalImport(csv, roster).values()]).toMatchObject([{ values: { pe: 31.5 } }]);
  const json = '{"data":[{"symbol":"MSFT","currency":"USD","pe":30}]}';
  expect(parseFundamentalImport(json, roster).get('MSFT')).toMatchObject({
    currency: 'USD',
    values: { pe: 30 },
  });
  // A file whose rows are all outside the roster throws instead of giving an empty map.
  expect(() => parseFundamentalImport('Symbol,PERatio\nTSLA,4', roster)).toThrow('Aucun titre');
  expect(() => parseFundamentalImport('Symbol,"PERatio', roster)).toThrow('guillemet');
});

test.each([
  ['information-technology', 'Technologie', 'Secteur Technologie'],
  ['Communication Services', 'Communications', 'Secteur Communications'],
  ['Immobilier', 'Immobilier', 'Secteur Immobilier'],
  ['n/a', 'Non classés', 'Secteur non classé'],
  [undefined, 'Non classés', 'Secteur non classé'],
])('the sector %s is %s', (sector, name, title) => {
  expect([sectorOf({ sector }), sectorTitle({ sector })]).toEqual([name, title]);
});

test('statements are fresh for a day and ratios for a week', () => {
  const hour = 3_600_000;
  const filed = record({ eps: 1 }, { source: 'SEC EDGAR', analysisFieldsVersion: 1 });
  // Filed statements expire at exactly 24 hours; 23 still counts.
  expect([23, 24].map(age => isFreshRecord(filed, age * hour))).toEqual([true, false]);
  expect(isFreshRecord({ ...filed, analysisFieldsVersion: undefined }, hour)).toBe(false);
  // A record from the future isn't fresh, and 168 hours, a full week, is already too old.
  expect([-1, 167, 168].map(age => isFreshRecord(record({ pe: 1 }), age * hour))).toEqual([
    false,
    true,
    false,
  ]);
  // A sector alone makes a valid record, but not a fresh one.
  const onlySector = record({}, { sector: 'Energy' });
  expect([isCompanyRecord(onlySector, 'AAPL'), isFreshRecord(onlySector, hour)]).toEqual([true, false]);
});
