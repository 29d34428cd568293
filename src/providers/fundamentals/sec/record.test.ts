/*
 * Builds small SEC company files in memory and checks what `normalizeSECRecord` makes of them at a
 * chosen time. The helpers turn short tuples into the nested facts that the reader walks through,
 * and the time passed as `now` decides which filings count as known.
 */
import { expect, test } from 'vitest';
import { normalizeSECRecord } from './record';

type Fact = [
  start: string | undefined,
  end: string,
  val: number,
  filed: string,
  form?: string,
  accn?: string,
];

/**
 * The unit is the key under which facts are looked up: earnings a share are read from `USD/shares`
 * only, other amounts from `USD`.
 */
const facts = (rows: Fact[], unit = 'USD') => ({
  units: {
    [unit]: rows.map(([start, end, val, filed, form = '10-Q', accn]) => ({
      start,
      end,
      val,
      filed,
      form,
      accn,
    })),
  },
});
const file = (concepts: Record<string, unknown>) => ({
  cik: 320193,
  entityName: 'Apple',
  facts: { 'us-gaap': concepts },
});

/**
 * Each quarter starts the day after the one before ends; a gap would break the chain of four that
 * makes a yearly sum.
 */
const quarters: [string, string, string][] = [
  ['2024-01-01', '2024-03-31', '2024-05-01'],
  ['2024-04-01', '2024-06-30', '2024-08-01'],
  ['2024-07-01', '2024-09-30', '2024-11-01'],
  ['2024-10-01', '2024-12-31', '2025-02-01'],
  ['2025-01-01', '2025-03-31', '2025-05-01'],
];
const quarterly = (values: number[]) =>
  values.map((value, index): Fact => [quarters[index][0], quarters[index][1], value, quarters[index][2]]);
/**
 * Its 95 differs from 10 + 20 + 30 + 40 = 100, so a result shows which path was taken.
 */
const year: Fact = ['2024-01-01', '2024-12-31', 95, '2025-02-01', '10-K'];
const at = (text: string) => ({ symbol: 'aapl', now: Date.parse(text) });

test('four quarters make a year, but earnings a share prefer the filed year', () => {
  const company = file({
    Revenues: facts([...quarterly([10, 20, 30, 40]), year]),
    NetIncomeLoss: facts(quarterly([1, 2, 3, 4])),
    EarningsPerShareDiluted: facts(
      [...quarterly([1, 1, 1, 1]), [...year.slice(0, 2), 3.9, ...year.slice(3)] as Fact],
      'USD/shares',
    ),
  });
  const record = normalizeSECRecord(company, at('2025-03-01'));
  expect(record).toMatchObject({ symbol: 'AAPL', cik: '0000320193', latestQuarter: '2024-12-31' });
  expect(record.values).toMatchObject({ revenue: 100, eps: 3.9, profitMargin: 0.1 });
  expect(record.periods).toMatchObject({ revenue: { basis: 'ttm' }, eps: { basis: 'annual' } });
});

test('only what had been filed by then is known', () => {
  const company = file({ Revenues: facts([year, ...quarterly([10, 20, 30, 40, 15])]) });
  const known = (text: string) => normalizeSECRecord(company, { ...at(text), quarterly: true });
  expect(known('2025-03-01').values.revenueGrowth).toBeUndefined();
  const later = known('2025-05-02');
  // The last four quarters give 20 + 30 + 40 + 15 = 105, and growth is 15 / 10 - 1 = 0.5.
  expect(later.values).toMatchObject({ revenue: 105, revenueGrowth: 0.5 });
  expect(later.reports?.quarterly?.[0]).toMatchObject({
    period: '2025-03-31',
    revenue: 15,
    filingDate: '2025-05-01',
  });
  // The first quarter has ended by then, but it is filed on 2024-05-01.
  expect(() => known('2024-04-15')).toThrow('aucun fondamental');
});

test('the last filing of a period counts, and old periods don’t', () => {
  const restated: Fact = [year[0], year[1], 97, '2025-04-01', '10-K/A'];
  const company = file({
    Revenues: facts([restated, year]),
    NetIncomeLoss: facts([['2022-01-01', '2022-12-31', 9, '2023-02-01', '10-K']]),
    Assets: facts([[undefined, '2024-12-31', -5, '2025-02-01', '10-K']]),
    StockholdersEquity: facts([[undefined, '2024-12-31', -5, '2025-02-01', '10-K']]),
  });
  const record = normalizeSECRecord(company, at('2025-05-01'));
  // Exact equality also proves that the negative assets and the old net income are left out, while
  // negative equity stays.
  expect(record.values).toEqual({ revenue: 97, equity: -5 });
  expect(record.staleMetrics?.netIncome.reason).toContain('550 jours');
  expect(record.reports?.annual[0]).toMatchObject({ revenue: 97, equity: -5 });
});
