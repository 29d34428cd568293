/*
 * Checks the path from a Finviz page to profiles, records and valuations, and the service that
 * loads them. Pages come from generated companies, so expected figures are computed from the same
 * quarters that the page shows. The service tests replace permission, waiting and loading, and use
 * the list of requested symbols as evidence of what was fetched.
 */
import { expect, test } from 'vitest';
import { quartersOf } from '../../../../desk/providers/company-reports';
import { companies } from '../../../../desk/providers/finviz-companies';
import { stockPage } from '../../../../desk/providers/finviz-pages';
import { ServiceError } from '../../../shell/net/service-error';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { finvizValuation } from './benchmarks';
import { parseFinvizCompanyProfile } from './parse';
import { withFinvizRecords } from './records';
import { createFinvizJournalProfiles } from './service';

/**
 * Months count from zero, so this is 6 March 2026, 15:00 UTC.
 */
const now = Date.UTC(2026, 2, 6, 15);
/**
 * The page is always built for now; at changes only the time at which it counts as fetched.
 */
const profileOf = (symbol: string, at = now) =>
  parseFinvizCompanyProfile(stockPage(symbol, now)!, symbol, at);

test('a page gives the figures that the company filed, at each horizon', () => {
  const quarters = quartersOf(companies[0], now);
  // revenue(-4) adds up the last four quarters and revenue(-8, -4) the four before; revenue(-5,
  // -4) is the single quarter a year before the latest.
  const revenue = (from: number, to?: number) =>
    quarters.slice(from, to).reduce((sum, one) => sum + one.revenue, 0);
  const profiles = new Map([['AAPL', profileOf('AAPL')]]);
  const valuesAt = (horizon: 'short' | 'medium' | 'long', time = now) =>
    withFinvizRecords(new Map(), profiles, undefined, horizon, time).get('AAPL')?.values;
  expect(valuesAt('short')!.revenue / revenue(-4)).toBeCloseTo(1, 4);
  expect(valuesAt('short')!.revenueGrowth).toBeCloseTo(revenue(-4) / revenue(-8, -4) - 1, 3);
  expect(valuesAt('medium')!.revenueGrowth).toBeCloseTo(revenue(-1) / revenue(-5, -4) - 1, 4);
  expect(valuesAt('long')!.revenue / revenue(-4)).toBeCloseTo(1, 4);
  // One millisecond earlier the profile lies in the future, so it must not yield a record.
  expect(valuesAt('short', now - 1)).toBeUndefined();
  expect(profiles.get('AAPL')!.peers).toHaveLength(8);
});

test('the estimate of next year’s earnings is no growth; peers stand behind both forms of their link', () => {
  const [estimate, growth] = ['0.62', '-'].map(text => `<td>EPS next Y</td><td>${text}</td>`);
  const read = (last: string) =>
    parseFinvizCompanyProfile(
      `<h1>AAPL</h1><table class="snapshot-table2"><tr>${estimate}${last}<td>P/E</td><td>30</td></tr></table>
      <div class="js-quote-correlation-links-container"><a href="screener.ashx?t=AAPL,MSFT">Peers</a></div>`,
      'AAPL',
      now,
    );
  expect(read(growth)).toMatchObject({ ratios: { pe: 30 }, peers: ['MSFT'] });
  // The order of the values follows the cells: the growth stands before the P/E in the table.
  expect(Object.values(read('<td>EPS next Y</td><td>11.80%</td>').ratios)).toEqual([11.8, 30]);
  expect(Object.keys(read(growth).ratios)).toEqual(['pe']);
});

test.each([
  ['of another company', stockPage('MSFT', now)!],
  [
    'without figures',
    '<h1>AAPL</h1><table class="snapshot-table2"><tr><td>Index</td><td>NDX</td></tr></table>',
  ],
])('a page %s is refused', (_, page) => {
  expect(() => parseFinvizCompanyProfile(page, 'AAPL')).toThrow(
    'Données fondamentales Finviz indisponibles pour AAPL.',
  );
});

test('a valuation counts each other issuer once and no loss', () => {
  const rows = Object.entries({ GOOGL: 25, GOOG: 26, FOX: 10, FOXA: 11, META: 20, LOSS: -4 }).map(
    ([symbol, pe]) => ({
      symbol,
      company: symbol,
      sector: 'Media',
      industry: 'Internet',
      ratios: { pe },
    }),
  );
  const valuation = finvizValuation(
    'googl',
    'pe',
    { source: 'finviz', fetchedAt: now, rows },
    ['GOOG', 'META', 'LOSS', 'NONE'],
    { now },
  );
  // GOOG is the subject's own issuer, FOXA repeats FOX and LOSS is negative, so 10 and 20 remain:
  // median 15, and 25 - 15 = 10. Two peers are too few for a sector median. Of the listed peers
  // only META counts, as NONE is not in the reading.
  expect(valuation).toMatchObject({
    industry: { median: 15, count: 2, delta: 10 },
    sector: undefined,
    comparison: { median: 20, count: 1 },
  });
});

/**
 * The default storage is created anew at each call; passing one area to two services lets them
 * share what is stored.
 */
function serviceWith(failures: Record<string, ServiceError> = {}, storage = createMemoryArea()) {
  const asked: string[] = [];
  const service = createFinvizJournalProfiles(storage, ['AAPL', 'MSFT', 'NVDA'], () => {}, {
    isAllowed: async () => true,
    ask: async () => true,
    wait: async () => {},
    async load(symbol) {
      // Noted before the failure is thrown, so asked also lists requests that failed.
      asked.push(symbol);
      if (failures[symbol]) throw failures[symbol];
      return profileOf(symbol, Date.now());
    },
  });
  return { service, asked };
}

test('a quota keeps what came and holds further requests back', async () => {
  const { service, asked } = serviceWith({ MSFT: new ServiceError('quota', 'Limite atteinte.') });
  await service.warm(['AAPL', 'MSFT', 'NVDA']);
  expect(service.status()).toMatchObject({ message: 'Limite atteinte.', loaded: 1, busy: false });
  await service.refresh(['NVDA']);
  expect(service.status().message).toContain('Délai de reprise');
  // NVDA is missing twice over: the quota ended the first run at MSFT, and the refresh was held
  // back without a request.
  expect(asked).toEqual(['AAPL', 'MSFT']);
});

test('windows share their profiles; a failed page is warmed once, and a refresh follows six peers', async () => {
  const storage = createMemoryArea();
  await serviceWith({}, storage).service.warm(['AAPL']);
  const { service, asked } = serviceWith({ MSFT: new ServiceError('invalid', 'Illisible.') }, storage);
  await service.warm(['AAPL', 'MSFT']);
  expect(service.status().message).toContain('1 fiche(s) indisponible(s)');
  await service.warm(['MSFT']);
  // splice empties the list for the next check. MSFT appears once although it was warmed twice,
  // and AAPL came from the shared storage.
  expect(asked.splice(0)).toEqual(['MSFT']);
  await service.refresh(['AAPL'], { peers: true });
  // The page names eight peers, of which the refresh takes the first six after the company itself.
  expect(asked).toEqual(['AAPL', ...profileOf('AAPL').peers.slice(0, 6)]);
});
