/*
 * Checks the quantity of an idea from its parts up to the whole: the budget of an order, the size
 * that past results suggest, and the final figure with its vetoes. `size` starts from an idea that
 * may be sized generously, so that each test changes just what it is about. The last test tries
 * many generated settings against both budgets.
 */
import { expect, test } from 'vitest';
import { positionSizingDefaults } from '../../journal/sizing/settings';
import type { SizingSettings } from '../../journal/sizing/types';
import { assessTradeIdeaSizing, type IdeaSizingInput } from './idea-sizing';
import { accountOf, contract, long, planOf, sampleOf, scopeOf } from './ideas.fixture';
import { orderSizing, probabilitySize } from './order-sizing';

const custom = (more: Partial<SizingSettings>): SizingSettings => ({
  ...positionSizingDefaults,
  mode: 'custom',
  ...more,
});

const size = (more: Partial<IdeaSizingInput>, scope = scopeOf({ cushion: 20_000, equity: 500_000 })) =>
  assessTradeIdeaSizing({
    scope,
    accounts: [accountOf(scope)],
    idea: long,
    contract,
    plan: planOf(),
    sample: sampleOf(90, 100),
    breakEven: 0.4,
    policy: undefined,
    // No candles are supplied, so the VaR is worked out from an empty past in these tests.
    sourceFor: () => undefined,
    asOf: 0,
    ...more,
  });

// The lower of cushion and typed drawdown counts: 500 typed against 2000 allows 1, and so does
// 3000 typed against a cushion of 500. Wider stops for the later contracts lower the maximum as
// well, from 3 to 2 at 1800.
test.each([
  [2000, undefined, undefined, 3],
  [2000, [90, 85, 80], undefined, 3],
  [1800, [90, 85, 80], undefined, 2],
  [2000, undefined, 500, 1],
  [500, undefined, 3000, 1],
])('a cushion of %d with stops %j and a typed drawdown of %s allows %d', (cushion, stops, typed, maximum) => {
  const policy = custom({ manualAvailableDrawdown: typed });
  const sizing = orderSizing({ scope: scopeOf({ cushion }), contract, idea: { ...long, stops }, policy });
  expect(sizing).toMatchObject({ maximum, suggested: 1, perContract: expect.closeTo(22.27) });
});

// A rate of 28 in 40 is 70 %, which earns a second contract over a break-even of 0.4 but not over
// 0.55. A perfect 39 of 39 still suggests 1, as the sample is too small.
test.each([
  [28, 40, 0.4, 2],
  [28, 40, 0.55, 1],
  [48, 60, 0.4, 3],
  [39, 39, 0.4, 1],
])('%d targets of %d over a break-even of %d suggest %d', (wins, entered, breakEven, suggested) => {
  expect(probabilitySize(1, planOf(), sampleOf(wins, entered), breakEven)).toBe(suggested);
});

test('a choice by hand and a margin only lower the quantity', () => {
  const broker = scopeOf({ provider: 'ibkr', needsMargin: true, cushion: 20_000, equity: 500_000 });
  // Zero counts as no choice and gives the suggestion, while 9 is cut to the maximum of 3.
  expect([undefined, 0, 2, 9].map(manualSize => size({ manualSize }).quantity)).toEqual([3, 3, 2, 3]);
  // An account that needs a margin gets nothing until a preview has been given.
  expect([undefined, 2].map(marginMaximum => size({ marginMaximum }, broker).quantity)).toEqual([0, 2]);
});

test.each<[string, Partial<IdeaSizingInput>]>([
  ['an unknown equity', { scope: scopeOf({ equity: undefined }) }],
  ['an unknown cushion', { scope: scopeOf({ cushion: undefined }) }],
  ['an unknown exposure', { accounts: [] }],
  ['a blocked account', { scope: scopeOf({ error: 'Non.' }) }],
  ['a contract without a value', { contract: { tickSize: 0.25 } }],
  ['a bad past', { sample: sampleOf(30, 200) }],
  ['a technical rule', { plan: planOf({ technicalRisk: { 1: { allowed: false } } }) }],
  [
    'the middle of a range',
    { plan: planOf({ entry: { range: { low: 90, high: 110, confirmations: [] } } }) },
  ],
])('%s gives no quantity', (_, more) => {
  // One contract is asked for by hand, to show that a manual choice can't get past a veto.
  expect(size({ manualSize: 1, ...more }).quantity).toBe(0);
});

test('the loss at the stop never exceeds either budget', () => {
  let seed = 1;
  // A fixed seed makes the same cases on each run, so a failure can be repeated. The products stay
  // below 2^53 and are therefore exact.
  const upTo = (most: number) => 1 + ((seed = (seed * 48_271) % 2_147_483_647) % most);
  let sized = 0;
  for (let round = 0; round < 2000; round++) {
    const [equity, cushion, points, commission] = [upTo(200_000), upTo(9000), upTo(60), upTo(9)];
    const [riskPercent, cushionPercent, slippageTicks] = [upTo(40) / 10, upTo(20), upTo(6)];
    const policy = custom({ riskPercent, cushionPercent, commission, slippageTicks, maxContracts: upTo(40) });
    const idea = { ...long, stop: 100 - points, target: 100 + 2 * points };
    const { quantity } = size({ idea, policy, manualSize: 99 }, scopeOf({ equity, cushion }));
    // A point is worth 2 and a tick of slippage 0.5: a stop 10 points away, a commission of 3 and
    // 4 ticks make 25 per contract.
    const loss = quantity * (2 * points + commission + slippageTicks / 2);
    // The percentages are left undivided, so the loss is multiplied by 100 instead.
    expect(100 * loss).toBeLessThanOrEqual(Math.min(equity * riskPercent, cushion * cushionPercent));
    if (quantity > 1) sized++;
  }
  // Quantities of zero would satisfy the loop too, so enough rounds must have sized more than one
  // contract.
  expect(sized).toBeGreaterThan(200);
});
