/*
 * Checks the company analysis and the long horizon on small records built in memory. year() makes
 * one annual report, company() wraps reports into a record fetched at the fixed `now`, and rowOf()
 * analyses the first company given and picks one row by its label. The expected French sentences
 * pin the wording as well as the sums.
 */
import { expect, test } from 'vitest';
import { fundamentalHorizonRecords } from '../horizon';
import type { FiledReport, FundamentalsRecord } from '../record';
import { fundamentalCompanyAnalysis } from './analysis';

/**
 * Months count from zero, so this is 6 March 2026.
 */
const now = Date.UTC(2026, 2, 6);
/**
 * The figures are spread last, so a test can replace the currency or add a filing date.
 */
const year = (period: string, figures: Partial<FiledReport>): FiledReport => ({
  period,
  currency: 'USD',
  source: 'Test',
  ...figures,
});
const company = (symbol: string, ...annual: FiledReport[]): [string, FundamentalsRecord] => [
  symbol,
  {
    schema: 1,
    symbol,
    source: 'Test',
    fetchedAt: now,
    sector: 'Technology',
    industry: 'Semiconductors',
    values: {},
    reports: { annual },
  },
];
function rowOf(label: string, ...records: [string, FundamentalsRecord][]) {
  const { groups } = fundamentalCompanyAnalysis(records[0][0], { records: new Map(records), now });
  return groups.flatMap(({ rows }) => rows).find(row => row.label === label);
}

test('a margin stands against the peers that closed their year about then, each issuer once', () => {
  const margin = (symbol: string, grossProfit: number, period = '2025-12-31') =>
    company(symbol, year(period, { revenue: 100, grossProfit }));
  // GOOGL shares its issuer with GOOG, and OLD closed its year months earlier, so both are left
  // out. The median of 30, 40 and 50 is 40, and 45 lies 5 points above it.
  const others = [
    margin('GOOGL', 45),
    margin('CCC', 50),
    margin('AAA', 30),
    margin('BBB', 40),
    margin('OLD', 90, '2025-07-03'),
  ];
  expect(rowOf('Marge brute', margin('GOOG', 45), ...others)?.peers).toEqual({
    industry:
      'Pairs du groupe industriel Semiconductors · Médiane 40 % (3 pairs Nasdaq-100) · écart +5 pts de % · AAA 30 %, BBB 40 %, CCC 50 % · Elle conserve une plus grande part de chaque dollar de ventes.',
  });
});

// The base of 0 allows no growth rate, yet the direction is still 1, because it follows the
// difference and not the rate.
test.each([
  [-2, -1, 'Perte par action réduite.', 1],
  [-1, -2, 'Perte par action accrue.', -1],
  [-1, 2, 'Retour à un BPA positif.', 1],
  [0, 1, 'exige une base comparable', 1],
  [2, 1, 'Variation annuelle -50 %', -1],
])('earnings a share from %d to %d', (before, eps, sentence, direction) => {
  const row = rowOf(
    'Bénéfice par action · BPA',
    company('AAA', year('2025-12-31', { eps }), year('2024-12-31', { eps: before })),
  );
  expect(row).toMatchObject({ interpretation: expect.stringContaining(sentence), direction });
});

test('negative equity gives no ratio, and a report counts from its filing', () => {
  // The 2025 report is filed a day after `now`, so 2024 is the latest year. Its negative equity
  // leaves neither a return nor a leverage row, only the equity itself.
  const figures = { equity: -5, netIncome: 3, totalLiabilities: 9 };
  const records = new Map([
    company(
      'AAA',
      year('2025-12-31', { filingDate: '2026-03-07', equity: 5 }),
      year('2024-12-31', figures),
      year('2023-12-31', figures),
    ),
  ]);
  const { groups, watch } = fundamentalCompanyAnalysis('AAA', { records, now });
  expect(groups.flatMap(({ rows }) => rows.map(({ label }) => label))).toEqual(['Capitaux propres']);
  expect(watch).toEqual(['Capitaux propres nuls ou négatifs à la clôture.']);
});

test.each([
  ['USD', 0.5],
  ['EUR', undefined],
])('the long horizon reads a growth from a year in %s as %s', (currency, growth) => {
  // From 100 to 150 is a growth of 0.5; a base in another currency gives none.
  const records = new Map([
    company('AAA', year('2025-12-31', { revenue: 150 }), year('2024-12-31', { revenue: 100, currency })),
  ]);
  expect(fundamentalHorizonRecords(records, 'long').get('AAA')?.values.revenueGrowth).toBe(growth);
});
