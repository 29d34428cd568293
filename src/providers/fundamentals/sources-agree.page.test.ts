import { expect, test } from 'vitest';
import { fundamentalsOf } from '../../../desk/eodhd/fundamentals';
import { cikOf, companyFacts, quartersOf } from '../../../desk/providers/company-reports';
import { companies } from '../../../desk/providers/finviz-companies';
import { stockPage } from '../../../desk/providers/finviz-pages';
import { newYorkDate } from '../../market-time/time/clock';
import { parseEodhdFundamentals } from '../eodhd/fundamentals/record';
import { parseFinvizCompanyProfile } from '../finviz/profiles/parse';
import { withFinvizRecords } from '../finviz/profiles/records';
import { normalizeSECRecord } from './sec/record';

const now = Date.UTC(2026, 2, 6, 15);
const today = newYorkDate(now);

test.each([
  ['earns', companies[0]],
  ['loses', companies[16]],
])('the SEC, EODHD and Finviz tell the filed figures of a company that %s money', (_, company) => {
  const { symbol } = company;
  const quarters = quartersOf(company, today);
  const sum = (field: 'revenue' | 'netIncome') =>
    quarters.slice(-4).reduce((total, quarter) => total + quarter[field], 0);
  const growth = quarters.at(-1)!.revenue / quarters.at(-5)!.revenue - 1;

  const profiles = new Map([[symbol, parseFinvizCompanyProfile(stockPage(symbol, now)!, symbol, now)]]);
  const finviz = (horizon: 'short' | 'medium') =>
    withFinvizRecords(new Map(), profiles, undefined, horizon, now).get(symbol)!.values;
  const told = {
    sec: normalizeSECRecord(companyFacts(cikOf(company), today), { symbol, now }).values,
    eodhd: parseEodhdFundamentals(fundamentalsOf(company, now), symbol, now).values,
    // Finviz compares quarters at the medium horizon only.
    finviz: { ...finviz('short'), revenueGrowth: finviz('medium').revenueGrowth },
  };
  for (const [source, values] of Object.entries<Record<string, number>>(told)) {
    expect(values.revenue / sum('revenue'), source).toBeCloseTo(1, 3);
    expect(values.revenueGrowth, source).toBeCloseTo(growth, 3);
    expect(values.profitMargin, source).toBeCloseTo(sum('netIncome') / sum('revenue'), 3);
  }
});
