/*
 * Pins down the rules by which the Nasdaq-100 views turn quotes, bars and company records into
 * tiles, rankings, ranges, announcements and texts. Each test feeds a few made-up rows to the
 * functions of one view and compares the result with numbers that can be checked by hand. Tests
 * that depend on freshness share one fixed moment, from which the ages of their quotes are counted
 * back, so the clock of the machine plays no part in them.
 */
import { expect, test } from 'vitest';
import type { NasdaqRow } from '../market-time/nasdaq-roster';
import { inNewYork } from '../market-time/time/clock';
import type { FinvizEvent } from '../providers/finviz/events/event';
import type { FundamentalsRecord } from '../providers/fundamentals/record';
import { nasdaqFinvizBreadth } from './breadth/breadth';
import { nasdaqFinvizRanges, rangeDay } from './breadth/ranges';
import { nasdaqFinvizEarningRows, nextEarnings } from './earnings/rows';
import { nasdaqFinvizFundamentals, nasdaqFinvizIssuer } from './fundamentals/finviz-records';
import { readTile } from './heatmap/reading';
import { weightTiles } from './heatmap/tiles';
import type { NasdaqQuote } from './quotes/quote';
import { rankNasdaqLeaders } from './rankings/rank';
import { sectorPerformance } from './sectors/performance';
import { rankNasdaqRows } from './stock-table';

/**
 * Friday 6 March 2026, 11:00 in New York, which is within the regular session.
 */
const now = inNewYork(Date.UTC(2026, 2, 6), 11 * 60);
const row = (symbol: string, weight: number): NasdaqRow => [symbol, symbol, weight];
/**
 * `age` is in milliseconds before `now`. Such a quote has no candles and no rolling returns, so it
 * tells only about the regular session.
 */
const quote = (percent: number | undefined, age = 0): NasdaqQuote => ({ percent, time: now - age });

test('tiles halve the weight, each by its area', () => {
  // Weights of zero and NaN get no tile, so the layout never has to divide by them.
  expect(weightTiles([row('A', 0), row('B', Number.NaN)])).toEqual([]);
  // Given lightest first to show that the order of the input doesn't matter. A takes half of the
  // 100 × 100 area; the other half is split 30 to 20, which makes heights of 60 and 40.
  const places = weightTiles([row('C', 20), row('B', 30), row('A', 50)]).map(({ item, x, y, w, h }) => [
    item[0],
    x,
    y,
    w,
    h,
  ]);
  expect(places).toEqual([
    ['A', 0, 0, 50, 100],
    ['B', 50, 0, 50, 60],
    ['C', 50, 60, 50, 40],
  ]);
});

test('sectors are ranked against the index only when enough of it is known', () => {
  const rows = [row('A', 50), row('B', 30), row('C', 20)];
  const sectors = new Map([
    ['A', 'Energy'],
    ['B', 'Utilities'],
    ['C', 'Utilities'],
  ]);
  const records = new Map([...sectors].map(([symbol, sector]) => [symbol, { sector } as FundamentalsRecord]));
  const model = (quotes: [string, NasdaqQuote][]) =>
    sectorPerformance(rows, new Map(quotes), records, 'regular', now);

  // The index makes (50 × 2 − 30 + 20) / 100 = 0.9. Energy stands at 2, and Utilities at (−30 +
  // 20) / 50 = −0.2, so they lie 1.1 points above and below it. C is exactly two minutes old,
  // which still counts as fresh.
  const whole = model([
    ['A', quote(2)],
    ['B', quote(-1)],
    ['C', quote(1, 120_000)],
  ]);
  expect(whole.benchmark).toBeCloseTo(0.9);
  expect(whole.sectors.map(({ sector, label }) => [sector, label])).toEqual([
    ['Énergie', 'Surperforme'],
    ['Services publics', 'Sous-performe'],
  ]);
  // C is a second too old: 80 % of the index are left, but only 60 % of its sector.
  const partial = model([
    ['A', quote(2)],
    ['B', quote(-1)],
    ['C', quote(1, 121_000)],
  ]);
  // The limit of 0.8 is inclusive: the index is covered by just that much, and Energy stays
  // comparable.
  expect(partial.sectors.map(({ comparable }) => comparable)).toEqual([true, false]);
  // Without quotes the sectors are still listed, by weight alone.
  expect(model([]).sectors[0].label).toBe('Données absentes');
});

test('leaders are ranked by what they do to the index, and new extremes against the time before', () => {
  // The range before runs from 8 to 10, so a high of 11 or a low of 7 is new, while a low of 9
  // isn't.
  const candle = (h: number, l: number, end: number) => ({
    o: 9,
    c: 9,
    start: 0,
    percent: 1,
    h,
    l,
    end,
    reference: { h: 10, l: 8 },
  });
  // The ages test both kinds of freshness. B's candle ends 121 seconds before the freshest one,
  // just beyond the two minutes allowed for a rolling period. C's change is a day old and so
  // belongs to another session.
  const quotes = new Map<string, NasdaqQuote>([
    ['A', { ...quote(1), candles: { 15: candle(11, 7, now) } }],
    ['B', { ...quote(4), candles: { 15: candle(11, 9, now - 121_000) } }],
    ['C', { ...quote(-2, 86_400_000) }],
  ]);
  const rank = (period: 'regular' | '15', order: 'impact' | 'weight') =>
    rankNasdaqLeaders([row('A', 10), row('B', 5), row('C', 5)], quotes, period, order);
  const symbols = (order: 'impact' | 'weight') =>
    rank('regular', order).rankings.advance.map(({ symbol }) => symbol);
  // B's impact is 5 × 4 / 100 = 0.2 and A's 10 × 1 / 100 = 0.1, so B leads by impact and A by
  // weight.
  expect([symbols('impact'), symbols('weight')]).toEqual([
    ['B', 'A'],
    ['A', 'B'],
  ]);
  expect(rank('regular', 'impact')).toMatchObject({ changes: 2, breadth: { advance: 15, decline: 0 } });
  // Only A is left. Its one candle breaks the old range on both sides and puts it in both lists,
  // yet it counts once in `extremes`.
  expect(rank('15', 'impact')).toMatchObject({ extremes: 1, counts: { high: 1, low: 1 } });
});

test('a range needs every session, told in one way', () => {
  const day = rangeDay(now);
  // On Monday before the opening, the day in question is still Friday.
  expect(rangeDay(inNewYork(Date.UTC(2026, 2, 9), 8 * 60)).date).toBe('2026-03-06');
  const bars = day.sessions.map((session, index) => ({ time: session + 43_200_000, h: 10 + index, l: 5 }));
  const highest = 9 + bars.length;
  // The added bar lies on the day itself; its 999 and 1 must not get into the ranges, which are
  // made of the sessions before it.
  expect(nasdaqFinvizRanges([...bars, { time: day.day, h: 999, l: 1 }], day)).toEqual({
    day: '2026-03-06',
    high26: highest,
    low26: 5,
    high52: highest,
    low52: 5,
  });
  // Without the oldest session only the 52 weeks are incomplete. The 26 weeks don't reach back
  // that far and keep their range.
  const withoutOld = nasdaqFinvizRanges(bars.slice(1), day);
  expect([withoutOld.high26, withoutOld.high52]).toEqual([highest, undefined]);
  // Two bars of the last session disagree about the low. Both ranges contain that session, so
  // neither is given.
  const conflicting = nasdaqFinvizRanges([...bars, { ...bars.at(-1)!, l: 4 }], day);
  expect(conflicting).toEqual({ day: '2026-03-06' });

  const range = { day: '2026-03-06', high26: 10, low26: 5, high52: 12, low52: 6 };
  // A's price of 9 lies inside both ranges; its high of 13 and low of 4 during the day are what
  // make the new extremes. B has no range and counts only for its change, worked out from the
  // previous close.
  const quotes = [
    { symbol: 'A', price: 9, changePct: 0, dayHigh: 13, dayLow: 4 },
    { symbol: 'B', price: 9, previousClose: 8 },
  ];
  expect(nasdaqFinvizBreadth(quotes, new Map([['A', range]]), now)).toMatchObject({
    advance: 1,
    unchanged: 1,
    changeCoverage: 2,
    smaCoverage: 0,
    newHigh52: 1,
    newLow26: 1,
    coverage52: 1,
  });
});

test('the next announcement is the first whose results aren’t out', () => {
  const event = (date: string, more: Partial<FinvizEvent> = {}): FinvizEvent => ({
    id: date,
    kind: 'earnings',
    source: 'Finviz',
    symbol: 'AAPL',
    date,
    ...more,
  });
  const time = Date.UTC(2026, 2, 6, 12, 30, 20);
  // The two entries of 6 March become one row, with the time that is exact to the second and the
  // result from the other entry. The impossible date and IBM give no row.
  const rows = nasdaqFinvizEarningRows(
    [event('2026-06-05'), event('2026-03-06', { time, timePrecision: 'second' }), event('2026-02-30')],
    [
      event('2026-03-06', { time: time - 20_000, timePrecision: 'minute', epsActual: 2 }),
      event('2026-03-07', { symbol: 'IBM' }),
    ],
  );
  expect(rows).toMatchObject([{ time, epsActual: 2 }, { date: '2026-06-05' }]);
  expect(nextEarnings(rows, '2026-03-06').get('AAPL')?.date).toBe('2026-06-05');
});

test('a tile explains a change only when there is one', () => {
  const titleOf = (rollingReturns?: NasdaqQuote['rollingReturns']) => {
    const known = { ...quote(1), price: 5, feed: 'Finviz Elite', rollingReturns };
    return readTile(row('A', 9), undefined, known, { choice: 'change-pct', period: '1', now }).title;
  };
  expect(titleOf({ 1: { percent: 2, end: now } })).toContain('Fin de la variation glissante');
  // The change of 1 % belongs to the regular session and isn't used for the period of one minute.
  // The pattern also makes sure that nothing follows the time of the quote.
  expect(titleOf()).toMatch(/Cotation indisponible pour cet horizon · Finviz Elite · [^·]+ NY$/);
});

test('companies without a value come last, by weight', () => {
  const quotes = new Map([
    ['A', quote(-1)],
    ['B', quote(3)],
    ['D', quote(undefined)],
  ]);
  const sort = (by: string) =>
    rankNasdaqRows([row('C', 1), row('D', 2), row('A', 9), row('B', 1)], by, quotes)
      .map(([symbol]) => symbol)
      .join('');
  // B and C weigh the same and go by symbol. Nobody has a value for `impact-day`, as the plain per
  // cent doesn't count there, so its order is that of the weights.
  expect(['bull', 'bear', 'weight', 'symbol', 'impact-day'].map(sort)).toEqual([
    'BADC',
    'ABDC',
    'ADBC',
    'ABCD',
    'ADBC',
  ]);
});

test('the first row of a company gives its record, per cents as fractions', () => {
  const line = {
    symbol: 'AAPL',
    company: 'Apple',
    sector: 'Technology',
    industry: '',
    ratios: { ps: 7, grossMargin: 12.5 },
    details: { earningsDate: '5/4/2026 4:30:00 PM', ipoDate: '12/11/1980', country: 'USA' },
  };
  // The second AAPL row must not replace the price-to-sales ratio of 7 with 8, and IBM gets no
  // record.
  const rows = [line, { ...line, ratios: { ps: 8 } }, { ...line, symbol: 'IBM' }];
  const records = nasdaqFinvizFundamentals({ source: 'finviz', scope: 'market', fetchedAt: 5, rows });
  expect([...records.values()]).toMatchObject([
    { currency: 'USD', values: { priceSales: 7, grossMargin: 0.125 } },
  ]);
  const fields = nasdaqFinvizIssuer(records.get('AAPL'))!.groups.flatMap(group => group.fields);
  const text = (key: string) => fields.find(field => field.key === key)?.text;
  expect([text('ps'), text('grossMargin'), text('pe')]).toEqual(['7×', '12,5 %', '—']);
  const facts = ['earningsDate', 'ipoDate', 'country', 'exchange'].map(text);
  // The dates are read month first: 5/4 is 4 May. Half past four in the afternoon is after the
  // close, and a fact that the row lacks shows as a dash.
  expect(facts).toEqual(['2026-05-04 · Après la clôture', '1980-12-11', 'USA', '—']);
});
