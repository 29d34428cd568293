/*
 * Checks when an idea may leave as a limit or a market order and which French message refuses it.
 * It also checks that a captured market entry is given back only for the same numbers and
 * contract. The cases start from one long idea and change a few fields of it or of the quote.
 */
import { expect, test } from 'vitest';
import type { EntryOrder } from '../../journal/trade/types';
import { long } from '../model/ideas.fixture';
import type { SizedIdea } from '../model/types';
import { type ExecutionContext, validateTradeIdeaExecution } from './execution-check';
import { captureIdeaExecution, plainLimit, readIdeaExecution } from './prepared-execution';

const trigger: EntryOrder = {
  allowed: true,
  action: 'buy',
  orderType: 'market',
  entry: 100,
  conditional: false,
  marketImmediate: true,
  reference: { kind: 'confirmed-immediate-trigger', price: 100, time: 0 },
  reason: '',
};
/**
 * The same decision as a limit entry, for the cases where a zone has to be worked out again before
 * sending.
 */
const zone: EntryOrder = { ...trigger, orderType: 'limit', marketImmediate: false };
const market = { orderType: 'market', marketImmediate: true, entryPolicy: trigger } as const;
/**
 * The price and the current policy both agree with `trigger`, so a case that changes one of them
 * tests that change alone.
 */
const triggered = { price: 100, currentPolicy: trigger };
const breakout = { ...trigger, reference: { ...trigger.reference, kind: 'confirmed-breakout' } } as const;

// The paired times mark the edges: a quote 30,000 ms old passes and one of 30,001 doesn't, while a
// quote 200 ms ahead passes and one 1,001 ms ahead is refused. The later market cases move the
// quote time along with the clock, so only the age of the signal is tested.
test.each<[Partial<SizedIdea>, ExecutionContext, RegExp]>([
  [{}, {}, /^limit/],
  [{}, { price: 100 }, /négociable/],
  [{}, { asOf: 30_000 }, /^limit/],
  [{}, { asOf: 30_001 }, /Cotation/],
  [{}, { quoteTime: 200 }, /^limit/],
  [{}, { quoteTime: 1001 }, /Cotation/],
  [{ entry: 100.1 }, {}, /tick/],
  [{ quantity: 1.5 }, {}, /quantité/],
  [{ stop: 105 }, {}, /TP et SL/],
  [{ marketImmediate: true }, {}, /réutilisée/],
  [{ entryPolicy: zone }, {}, /recalculée avant/],
  [{ entryPolicy: zone }, { currentPolicy: zone }, /^limit/],
  [{ entryPolicy: zone }, { currentPolicy: { ...zone, entry: 99.75 } }, /zone d’entrée/],
  [market, { ...triggered, asOf: 300_000, quoteTime: 300_000 }, /^market/],
  [
    { ...market, durationMs: 120_000 },
    { ...triggered, asOf: 120_001, quoteTime: 120_001 },
    /signal immédiat/,
  ],
  [market, { ...triggered, price: 100.25 }, /a évolué/],
  [market, { ...triggered, currentPolicy: zone }, /encore valide/],
  [{ ...market, entryPolicy: breakout }, triggered, /explicite/],
])('the check of case %#', (idea, context, expected) => {
  // By default the price is one tick above the entry of 100, which leaves room for a buy limit;
  // the case at exactly 100 is refused. The context is spread last so that it can override these
  // values.
  const quoted = { price: 100.25, quoteTime: 0, asOf: 0, tickSize: 0.25, ...context };
  const check = validateTradeIdeaExecution({ ...long, quantity: 1, ...idea }, quoted);
  // One pattern covers both results: the order type when allowed, the message when refused.
  expect(check.allowed ? check.orderType : check.error).toMatch(expected);
});

test('a market entry holds for its own numbers and contract only', () => {
  const prepared = captureIdeaExecution({ ...long, ...market }, 'MNQ');
  // The idea passed here lacks the market fields, so they can only come from the capture. Moving
  // the stop from 90 to 89 or changing the contract falls back to the plain limit.
  expect(readIdeaExecution(long, 'MNQ', prepared)).toEqual(market);
  expect(readIdeaExecution({ ...long, stop: 89 }, 'MNQ', prepared)).toEqual(plainLimit);
  expect(readIdeaExecution(long, 'NQ', prepared)).toEqual(plainLimit);
});
