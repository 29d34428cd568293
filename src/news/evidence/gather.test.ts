/*
 * Checks the points that `marketNewsBias` gives to releases, headlines, earnings, daily sentiment
 * and insider trades. The helpers build inputs around one fixed `now`, and `expectPoints` compares
 * the points of the resulting items. Since the expected numbers come from the weights and scales
 * of the evidence modules, a change of a constant there shows up here.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { parseInsiderTransactions } from '../article/insider-transactions';
import { rankIbkrHeadlines } from '../ranking/rank';
import type { NewsArticle, SentimentSnapshot } from '../types';
import { marketNewsBias, type NewsBiasInputs } from './gather';
import { insiderEvidence, insiderMarkers } from './insiders';
import type { MacroRelease } from './release-figure';

/**
 * A fixed moment keeps the tests independent of the clock; ages are written as offsets from it.
 */
const now = Date.parse('2026-03-06T13:30:00Z');
const weights = new Map([['AAPL', 30]]);
/**
 * Defaults describe a US release of high impact published at `now`; `more` comes last and can
 * override each of them.
 */
const release = (title: string, actual: string, forecast: string, more?: Partial<MacroRelease>) => ({
  title,
  actual,
  forecast,
  time: now,
  currency: 'USD',
  impact: 'High',
  ...more,
});
/**
 * Headlines pass through the ranking first, so these tests also depend on what it adds to an
 * article.
 */
const headlines = (headline: string, more?: Partial<NewsArticle>) =>
  rankIbkrHeadlines([{ id: '1', headline, provider: 'BZ', time: now, ...more }], now, weights);

/**
 * Undefined means that no item may come out; a number means exactly one item, within 0.005 of it.
 * A stray second item therefore fails the test.
 */
function expectPoints(inputs: NewsBiasInputs, points: number | undefined, time = now): void {
  const { items } = marketNewsBias({ weights, ...inputs }, time);
  expect(items.map(item => item.points)).toEqual(points === undefined ? [] : [expect.closeTo(points, 2)]);
}

/**
 * Inflation of 0.4% against 0.3% is the base case, worth -10.5 alone; many rows below change one
 * field of it.
 */
const cpi = (more?: Partial<MacroRelease>) => release('CPI m/m', '0.4%', '0.3%', more);

// Rows that expect undefined must leave no item at all, which differs from zero points. The
// alternate copy of CPI reverses the sign because its 0.2% lies below the forecast. Age matters
// too: after 60 minutes -10.5 has halved to -5.25, and at 181 minutes nothing is left.
test.each<[string, MacroRelease[], number | undefined]>([
  ['a lone CPI', [cpi()], -10.5],
  ['CPI with its core', [cpi(), release('Core CPI m/m', '0.3%', '0.3%')], -6.75],
  ['the month before the year', [release('CPI y/y', '2%', '3%'), cpi()], -10.5],
  [
    'the better copy',
    [cpi({ alternateSources: [cpi({ actual: '0.2%', timingVerified: true, timeBasis: 'release' })] })],
    10.5,
  ],
  [
    'jobs',
    [release('Non-Farm Employment Change', '122K', '113K'), release('Unemployment Rate', '4.2%', '4.1%')],
    0.5625,
  ],
  ['a rate cut', [release('Federal Funds Rate', '4.00%-4.25%', '4.25%-4.50%')], 30],
  ['a range against a rate', [release('Federal Funds Rate', '4.25%-4.50%', '4.50%')], undefined],
  ['claims in thousands', [release('Unemployment Claims', '230', '225', { unit: 'K' })], -1.8],
  ['claims without a unit', [release('Unemployment Claims', '230', '225')], undefined],
  ['claims of low impact', [release('Unemployment Claims', '230K', '225K', { impact: 'Low' })], undefined],
  ['an index level', [cpi({ unit: 'Index' })], undefined],
  ['another country', [cpi({ currency: 'CAD' })], undefined],
  ['a forecast of a model', [cpi({ forecastMetadata: { predictionClass: 'model' } })], undefined],
  ['a value learnt later', [cpi({ actualKnownAt: new Date(now + 1).toISOString() })], undefined],
  ['an hour later', [cpi({ time: now - 60 * minute })], -5.25],
  ['too old', [cpi({ time: now - 181 * minute })], undefined],
])('releases: %s', (_, economy, points) => expectPoints({ economy }, points));

test.each([
  ['US CPI rises 0.4% vs 0.3% expected', -6],
  ['US May CPI rises 0.4% vs 0.3% expected', -6],
  ['US CPI may be hotter than expected', undefined],
  ['CPI hotter than expected', -5.4],
  ['Eurozone CPI hotter than expected', undefined],
  ['Stocks rise ahead of CPI', undefined],
  ['Fed cuts rates unexpectedly', 12],
  ['Jobless claims 230k vs 225k expected', -0.324],
  ['US nonfarm payrolls 220,000 vs 180,000 expected', 6],
  ['US nonfarm payrolls fall 92K vs 60K expected', undefined],
  ['US nonfarm payrolls -92K vs 60K expected', -12],
  ['US PPI falls 0.3% vs 0.2% expected', undefined],
  ['Fed cuts rates by 50 basis points, more than expected', undefined],
  ['Fed cuts rates more than expected', undefined],
  ['US unemployment rate falls to 4.1% vs 4.2% expected', 4],
  ['US jobless claims fall 5K to 220K vs 225K expected', 0.72],
  ['US jobless claims fall 5K to 220K, lower than expected', 3.6],
  ['US CPI rises 0.4% vs 0.3% expected, down from 0.5%', -6],
  ['Apple earnings beat estimates', 11.7],
  ['Apple EPS $1.65 vs $1.60 est', 2.8125],
  ['Apple raises guidance', 8.1],
  ['Apple raises capex guidance', undefined],
  ['Will Apple earnings beat estimates?', undefined],
  ['Apple and Nvidia earnings beat estimates', undefined],
  ['UBS downgrades Apple to Sell', -4.8],
  ['Nasdaq tumbles', -(4 * 0.75 * 0.4 * 44) / 65],
])('the headline "%s"', (headline, points) => expectPoints({ headlines: headlines(headline) }, points));

test('published figures go before a headline, and a later outlook adjusts them even downwards', () => {
  // The release consensus of 1.95 must win over 1: 0.15 / 0.39 × 24 is 9.23. There is no `time`,
  // so the release time supplies it.
  const earnings = [{ symbol: 'AAPL', actual: 2.1, consensus: 1, releaseConsensus: 1.95, releaseTime: now }];
  expectPoints({ earnings, headlines: headlines('Apple earnings beat estimates') }, 9.23);
  // Twenty minutes lies within the half hour of `mergeEarningsGuidance`, so the outlook turns 9.23
  // into -0.74; at 31 minutes, on the next line, the result stands unadjusted.
  expectPoints({ earnings, headlines: headlines('Apple cuts guidance', { time: now - 20 * minute }) }, -0.74);
  expectPoints({ earnings, headlines: headlines('Apple cuts guidance', { time: now - 31 * minute }) }, 9.23);
  // The null release time holds over the valid `time`, so the result has no known moment and is
  // refused.
  expectPoints({ earnings: [{ ...earnings[0], time: now, releaseTime: null }] }, undefined);
});

test('a piece names its source, keeps only a safe link and is public only when its article is', () => {
  // A script address must not survive as a link in the evidence.
  const rows = headlines('Nasdaq tumbles', { link: 'javascript:alert(1)' });
  expect(marketNewsBias({ headlines: rows, providers: { BZ: 'Benzinga' } }, now).items).toMatchObject([
    { source: 'Benzinga', link: undefined, speechHeadline: { title: 'Nasdaq tumbles', public: false } },
  ]);
});

test('the daily sentiment counts only without toned articles of its source', () => {
  const dailySentiment = {
    source: 'EODHD',
    basis: 'daily',
    score: 0.5,
    coverage: 0.5,
    fetchedAt: now,
  } as SentimentSnapshot;
  expectPoints({ dailySentiment }, 1);
  // The snapshot no longer counts 361 minutes after it was fetched.
  expectPoints({ dailySentiment }, undefined, now + 361 * minute);
  const toned = headlines('Nasdaq tumbles', { sourceKind: 'eodhd-news' });
  // `toMatchObject` also compares the length of an array, so a sentiment item left beside the
  // headline would fail here.
  expect(marketNewsBias({ dailySentiment, headlines: toned }, now).items).toMatchObject([
    { key: 'headline:equity' },
  ]);
});

test('insiders count by their trades of common stock, from their first collection', () => {
  // The lower-case code and the comma in the share count test the parsing; 10,000 shares at 100
  // make the expected value of 1e6.
  const sale = {
    ticker: 'AAPL',
    transaction_date: '2026-03-02',
    executive: 'A. Lee',
    transaction_code: 's',
    security_type: 'Common Stock',
    shares: '10,000',
    share_price: '100',
  };
  // Each entry changes one field of the sale. The option is kept with direction 0; a later date,
  // another ticker and an empty share count each remove the row.
  const others = [
    { security_type: 'Stock Option' },
    { transaction_date: '2026-03-07' },
    { ticker: 'AMD' },
    { shares: '' },
  ];
  const data = [sale, null, ...others.map(other => ({ ...sale, ...other }))];
  const rows = parseInsiderTransactions({ data }, 'AAPL', now);
  expect(rows.map(({ direction, value }) => [direction, value])).toEqual([
    [-1, 1e6],
    [0, 1e6],
  ]);
  expectPoints({ corporateEvidence: insiderEvidence(rows, now, new Map([['AAPL', 5]])) }, -0.354);
  // The same data is read a minute later with the earlier rows passed in. The marker must keep the
  // time of the first collection, and the option, having no direction, gets none.
  const again = parseInsiderTransactions({ data }, 'AAPL', now + minute, rows);
  expect(insiderMarkers(again, now + minute)).toMatchObject([
    { time: now, headline: 'AAPL · Vente déclarée · A. Lee' },
  ]);
  // An answer that carries a notice instead of data must throw, not pass for an empty list.
  expect(() => parseInsiderTransactions({ Information: 'x' }, 'AAPL', now)).toThrow('quota refusés');
});
