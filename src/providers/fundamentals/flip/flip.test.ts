/*
 * Checks the weighing of Nasdaq-100 evidence and the long-term text built on it, all at one fixed
 * instant. Seeded random inputs test the sums and the exclusion of future data, while small
 * hand-made inputs pin single figures for AAPL. The builders fill in defaults that a case
 * overrides, and the model runs without mocks, so a changed weight, scale or half-life shows up
 * here as a changed number.
 */
import { expect, test } from 'vitest';
import { Random } from '../../../../desk/random';
import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { calendarDay as day, hour } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import type { FundamentalsRecord } from '../record';
import { fundamentalFlip } from './flip';
import { fundamentalReview } from './review';
import type { FlipInput } from './types';

const now = Date.UTC(2026, 2, 6, 15);
const symbols = ndxConstituents.map(([symbol]) => symbol);
const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

/**
 * Returns a map entry ready for a Map constructor. The shared sector makes the companies peers of
 * each other, and the extra fields come last so that a case can replace the fetch time.
 */
const record = (symbol: string, values: Record<string, number>, more = {}): [string, FundamentalsRecord] => [
  symbol,
  {
    schema: 1,
    symbol,
    source: 'Test',
    fetchedAt: now,
    currency: 'USD',
    sector: 'Technology',
    values,
    ...more,
  },
];
const article = (headline: string, more: Partial<NewsArticle> = {}): NewsArticle => ({
  id: headline,
  headline,
  provider: 'wire',
  time: now,
  symbols: ['AAPL'],
  tone: 'bull',
  ...more,
});
/**
 * Runs the whole model and picks one row, which relies on AAPL being in the default roster.
 */
const apple = (input: Partial<FlipInput>) =>
  fundamentalFlip({ now, ...input }).companies.find(({ symbol }) => symbol === 'AAPL')!;

function randomInput(seed: number) {
  const random = new Random(seed);
  const some = () => symbols.filter(() => random.next() < 0.6);
  // Spans 16 days before now to 4 days after, so about a fifth of the times lie in the future and
  // must not count.
  const time = () => now + Math.round((random.next() - 0.8) * 20 * day);
  const values = () => ({
    eps: random.normal(),
    pe: 40 * random.next(),
    earningsGrowth: random.normal(),
    profitMargin: random.normal(),
  });
  return {
    now,
    settings: { horizon: 'short', weights: { news: 100 * random.next(), fundamentals: 100 * random.next() } },
    records: new Map(some().map(symbol => record(symbol, values(), { fetchedAt: time() }))),
    earnings: some().map(symbol => ({
      symbol,
      time: time(),
      knownAt: time(),
      actual: random.normal(),
      consensus: 0.2,
    })),
    headlines: some().map(symbol =>
      article(symbol, {
        symbols: [symbol],
        time: time(),
        knownAt: time(),
        tone: random.next() < 0.5 ? 'bull' : 'bear',
      }),
    ),
  } satisfies FlipInput;
}

test.each([1, 2, 3, 4, 5])('the parts add up, and nothing of the future counts (seed %i)', seed => {
  const input = randomInput(seed);
  const model = fundamentalFlip(input);
  // Company rows hold the four company blocks only, so the market block, fifth among the
  // components, is added by hand.
  expect(sum(model.companies.map(row => row.contribution)) + model.components[4].score).toBeCloseTo(
    model.score,
  );
  expect(sum(Object.values(model.buckets))).toBeCloseTo(100);
  expect(100 - model.buckets.missing).toBeCloseTo(model.coverage * 100);

  const isKnown = ({ time, knownAt }: { time?: number; knownAt?: number }) => time! <= now && knownAt! <= now;
  // Removing by hand what the model must ignore by itself has to leave score and components
  // unchanged.
  const known = fundamentalFlip({
    ...input,
    records: new Map([...input.records].filter(([, { fetchedAt }]) => fetchedAt <= now)),
    earnings: input.earnings.filter(isKnown),
    headlines: input.headlines.filter(isKnown),
  });
  expect([known.score, known.components]).toEqual([model.score, model.components]);
  expect(fundamentalFlip({ ...input, records: new Map([...input.records].slice(20)) }).coverage).toBeLessThan(
    model.coverage,
  );
});

// An annual report holds for 460 days, so 400 passes; a quarterly one holds for 150, so 151 is one
// day too old.
test.each([
  [{ fetchedAt: now - 31 * day }, false],
  [{ fetchedAt: now - 400 * day, historicalReport: 'annual' }, true],
  [{ fetchedAt: now - 151 * day, historicalReport: 'quarterly' }, false],
])('a record %o counts: %s', (more, counts) => {
  expect(apple({ records: new Map([record('AAPL', { eps: 1 }, more)]) }).available).toBe(counts);
});

test('a P/E is weighed against a sector of at least five', () => {
  const sector = (size: number) =>
    new Map(symbols.slice(0, size).map(symbol => record(symbol, { pe: symbol === 'AAPL' ? 5 : 20 })));
  expect(apple({ records: sector(4) }).evidence.fundamentals.coverage).toBe(0);
  // The median of 5, 20, 20, 20, 20 is 20. The measure reads log2(20 / 5) = 2, cut to 1, and its
  // weight of 0.2 becomes both signal and coverage.
  expect(apple({ records: sector(5) }).evidence.fundamentals).toMatchObject({ signal: 0.2, coverage: 0.2 });
});

test('one story counts once, fades, and gives way to a published result', () => {
  // Differing only in punctuation and provider, the two headlines leave one reason. Its signal of
  // 0.6 on a weight of 15 gives 9 points, above the usual threshold of 5.
  const twice = apple({ headlines: [article('Apple wins'), article('Apple - wins', { provider: 'other' })] });
  expect(twice).toMatchObject({ label: 'Haussier', score: expect.closeTo(9), coverage: 0.15 });
  expect(twice.evidence.news.reasons).toHaveLength(1);
  expect(
    apple({ headlines: [article('Apple wins', { time: now - 6 * hour })] }).evidence.news.signal,
  ).toBeCloseTo(0.3);
  const { earnings } = apple({
    earnings: [{ symbol: 'AAPL', time: now, actual: 1.1, consensus: 1 }],
    headlines: [article('Apple misses', { categories: ['earnings'], tone: 'bear' })],
  }).evidence;
  expect(earnings.signal).toBeCloseTo(0.4);
});

test.each([
  [{ earningsGrowth: 0.3, eps: 1, revenueGrowth: 0.2 }, 'Achat', 'Principaux contributeurs : AAPL, '],
  [{ earningsGrowth: 0.3, eps: 1 }, 'Neutre', 'Couverture inférieure à 50 %'],
  [{ eps: -1, profitMargin: -1, revenueGrowth: -1 }, 'Neutre', 'Couverture inférieure à 50 %'],
])('the long-term review of %o says %s, whatever the news', (values, label, grounds) => {
  // Equal values give equal scores, so contributions differ by index weight alone. The first case
  // covers 0.3 + 0.2 + 0.1 = 0.6 of the measures; the other two reach 0.4 and stay neutral,
  // however strong their signals.
  const records = new Map(symbols.map(symbol => record(symbol, values)));
  const review = fundamentalReview({ now, records, headlines: [article('Apple falls', { tone: 'bear' })] });
  expect(review.label).toBe(label);
  expect(review.conclusion).toContain(grounds);
  // Eight context steps, the method, the count, ten companies and the conclusion.
  expect(review.steps).toHaveLength(21);
  expect(review.steps.flatMap(({ text, spokenText }) => [text, spokenText]).join('\n')).not.toContain('..');
});
