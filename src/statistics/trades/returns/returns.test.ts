/*
 * Checks the path from second bars and fills to a beta, and from closings to their geometric mean.
 * The prices follow a formula, so the expected equity can be worked out from the same function.
 * The cases sit on the edges: just enough returns, one missing second, a fill on a period's
 * boundary and a loss of all capital.
 */
import { expect, test } from 'vitest';
import { bar, fills, replayAt, start } from '../replay/replay.fixture';
import { betaFromReplaySeries } from './account-beta';
import { replayBetaSeries } from './beta-series';
import { closedTradeReturnSeries, summarizeGeometricClosures } from './geometric';

/**
 * A sine of 100 points around 20,000, rounded to quarter points.
 */
const priceAt = (second: number) => 20_000 + Math.round(400 * Math.sin(second / 700)) / 4;
/**
 * Each step takes 300 one-second bars; the extra bar starts exactly where the last step ends.
 */
const dense = (steps: number) => Array.from({ length: steps * 300 + 1 }, (_, at) => bar(at, priceAt(at)));

test('an account that holds the index with twice its capital has a beta of 2', () => {
  // One contract of 20 USD a point at 20,000 is worth 400,000 USD.
  const state = replayAt(dense(31), fills([0, 1, 20_000]), { startingBalance: 200_000 });
  // 31 complete steps give 31 points and so 30 returns, exactly the default minimum.
  const beta = betaFromReplaySeries(replayBetaSeries(state));
  expect(beta).toMatchObject({
    ready: true,
    n: 30,
    beta: expect.closeTo(2, 1),
    correlation: expect.closeTo(1, 3),
  });

  // One second before the 31st step ends, that step no longer counts: 30 points leave 29 returns.
  state.last = { time: start + 31 * 300_000 - 1000, price: 20_000 };
  expect(betaFromReplaySeries(replayBetaSeries(state))).toMatchObject({
    reason: 'Au moins 30 rendements communs complets de 5 min sont nécessaires (29 disponibles).',
  });
});

test('a point needs all its seconds, holds the fills before its end, and reserves the open contracts’ costs', () => {
  // The missing second lies between 600 and 900, so the point at 900 must be absent below.
  const bars = dense(4).filter(({ time }) => time !== start + 700_000);
  const state = replayAt(bars, fills([150, 2, 20_000], [300, -1, 20_010]), {
    costs: { commission: 1, fee: 3 },
  });
  const points = replayBetaSeries(state).points.map(({ time, equity }) => [
    (time - start) / 1000,
    equity - 50_000,
  ]);
  const open = (second: number) => (priceAt(second) - 20_000) * 20;
  // The fill at 300 isn't in the first point: two contracts are open and reserve 2 × 4 = 8. Later,
  // one has closed with 10 points × 20 = 200 and one is open, at 4 each, so the costs remain 8.
  expect(points).toEqual([
    [300, 2 * open(299) - 8],
    [600, 200 + open(599) - 8],
    [1200, 200 + open(1199) - 8],
  ]);
});

test.each([
  ['nq', true],
  ['MNQZ5', true],
  ['NQ1!', true],
  ['NQZ12345', false],
  ['ESH6', false],
])('%s as the benchmark: %s', (name, qualifies) => {
  const state = replayAt(dense(1), [], { contract: { name, tickSize: 0.25, tickValue: 5 } });
  expect(replayBetaSeries(state).points.length > 0).toBe(qualifies);
});

test('returns follow the order of the exits, and end with the capital', () => {
  // The exits share one time, so the sequence alone orders them: 100, -110, -990, 50.
  const closing = (net: number, sequence: number) => ({ net, exit: { time: 5, sequence } });
  const { records, ready } = closedTradeReturnSeries(
    [closing(-110, 2), closing(100, 1), closing(50, 4), closing(-990, 3)],
    { startingBalance: 1000, flowsKnown: true },
  );
  const ruined = { ready: false, reason: 'Perte de 100 % ou plus : capital réalisé épuisé.' };
  // Records keep the input order. The capital goes 1000, 1100, 990: 100/1000 is 0.1 and -110/1100
  // is -0.1. Losing 990 of 990 is ruin, which also refuses the later gain of 50.
  expect(records).toMatchObject([{ value: -0.1 }, { value: 0.1 }, ruined, ruined]);
  expect(ready).toBe(false);
  const rows = records.map((geometric, index) => ({ geometric, replayId: String(index) }));
  expect(summarizeGeometricClosures(rows)).toMatchObject(ruined);
  // 1.1 × 0.9 is 0.99, and its square root is the mean growth over two closings.
  expect(summarizeGeometricClosures(rows.slice(0, 2))).toMatchObject({
    mean: expect.closeTo(Math.sqrt(0.99) - 1, 12),
    note: expect.stringContaining('2 replays indépendants'),
  });
});
