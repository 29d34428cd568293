/*
 * Runs whole backtests on simulated minute bars to check that no decision uses prices from after
 * its own open, and that the accounts of a long run agree with each other. The first check runs a
 * case, picks a trade, rewrites the market from the entry bar on and expects everything decided up
 * to that open to stay the same. Its cases are partial configurations built from tables, which
 * configOf completes.
 */
import { expect, test } from 'vitest';
import { sessionClock } from '../../market-time/time/clock';
import { ruleTypes } from '../../tables-alerts/conditions/rule-types';
import { SourceColumns } from '../sources/columns';
import { configOf, ruleOf } from './config.fixture';
import { tapeBars } from './minutes.fixture';
import { runBacktest } from './run';
import type { BacktestConfig, BacktestTrade, CandleFilter } from './types';

const bars = tapeBars('2026-03-03T00:00Z', '2026-03-03T21:00Z');
/**
 * Exits are left out because a trade still open at the rewritten bar may rightly end elsewhere.
 */
const entryOf = ({ entryIndex, entry, quantity }: BacktestTrade) => ({ entryIndex, entry, quantity });
/**
 * A range is never below 0, so this rule leaves the decision to the filter or the bias under test.
 */
const always = ruleOf({ type: 'bar-range', threshold: 0 });
const thresholds: Record<string, number> = {
  rsi: 50,
  fibo: 61.8,
  support: 40,
  'bar-range': 0,
  'bar-change': 0,
};

type Case = [name: string, config: Partial<BacktestConfig>];

const ruleCases = ruleTypes.flatMap(([type]) =>
  (['next', 'current'] as const).map((bar): Case => {
    // The source bars last a minute, so a 5m bar is still forming at most entries and has a later
    // part that could leak.
    const frame = bar === 'current' ? '5m' : '1m';
    const rule = ruleOf({ type, bar, frame, length: 3, second: 8, threshold: thresholds[type] ?? 0.5 });
    return [`${type} on the ${bar} bar`, { entry: [rule] }];
  }),
);
const filterCases = Object.entries({ volatility: 0.6, range: 6, change: 0, lastRange: 3 }).flatMap(
  ([name, threshold]) =>
    (['previous', 'current'] as const).map((bar): Case => {
      // The measure does no harm to the volatility filter, whose ratio is returned before the
      // measure is read.
      const filter: CandleFilter = { frame: '5m', bar, comparison: 'minimum', measure: 'points', threshold };
      return [`the ${name} filter on the ${bar} bar`, { entry: [always], [`${name}Filter`]: filter }];
    }),
);
const bullish = { '5m': ['bull-weak', 'bull-normal', 'bull-strong'] };
/**
 * These cases start at bar 900, because biases on frames of up to 30 minutes need history first.
 */
const late = { start: bars[900].time, biasFrames: ['1m', '5m', '15m', 'last-30m'] };
const biasCases: Case[] = [
  ['the contrary bias', { ...late, entry: [always], biasStrengths: { '5m': ['weak', 'normal', 'strong'] } }],
  ['the allowed biases', { ...late, entry: [always], biasSelection: bullish }],
  ['the entry by bias', { ...late, biasEntryEnabled: true, biasSelection: bullish }],
];

test.each([...ruleCases, ...filterCases, ...biasCases])(
  '%s sees nothing after the open of its entry',
  async (name, more) => {
    const config = configOf({ stop: 3, target: 3, atrFactor: 1, ...more });
    const { trades } = await runBacktest(bars, config);
    // A day is too short for these.
    if (!trades.length) return expect(name).toMatch(/^same-slot|^(perfect|pattern) on the current/);
    // The shift halves and rounds down, so of 5 trades the one at index 2 is taken, with earlier
    // trades left to compare.
    const { entryIndex } = trades[trades.length >> 1];
    // Both directions are tried, since a leak could favour only a rise or only a fall.
    for (const jump of [-60, 60]) {
      const other = bars.slice(0, entryIndex + 20).map((bar, index) => {
        if (index < entryIndex) return bar;
        // The open stays, as the decision may see it. With an open of 100 and a jump of 60, the
        // bar gets high and close 160, low 100 and volume 130.
        const c = bar.o + jump;
        return { ...bar, h: Math.max(bar.o, c), l: Math.min(bar.o, c), c, v: 70 + jump };
      });
      const changed = (await runBacktest(other, config)).trades;
      // The comparison is strict, because an exit inside the entry bar may depend on the rewritten
      // part.
      const closed = (all: BacktestTrade[]) => all.filter(({ exitIndex }) => exitIndex < entryIndex);
      const entered = (all: BacktestTrade[]) => all.filter(one => one.entryIndex <= entryIndex).map(entryOf);
      expect(closed(changed)).toEqual(closed(trades));
      expect(entered(changed)).toEqual(entered(trades));
    }
  },
  60_000,
);

test.each([1, -1])('the books of side %i add up over a change of the clocks', async side => {
  const weeks = tapeBars('2026-03-02T00:00Z', '2026-03-20T00:00Z');
  // This is 11:00 in New York once the clocks have changed, minute 660, so the event falls inside
  // the session and has entries to forbid.
  const release = Date.parse('2026-03-10T15:00Z');
  const config = configOf({
    side,
    swing: false,
    cutoff: 720,
    sessions: [[570, 700]],
    events: [{ kind: 'news', time: release }],
    eventPolicies: { news: { allow: false, before: 60, after: 60, cap: 0 } },
    stop: 40.1,
    atrFactor: 6.3,
    slippage: 1,
    fee: 1.27,
  });
  const result = await runBacktest(weeks, config);
  const { trades, balance, eligible, blocked } = result;
  // The same bars held as columns must give the very same result.
  expect(await runBacktest(SourceColumns.of(weeks), config)).toEqual(result);
  expect(trades.length).toBeGreaterThan(20);
  expect(balance).toBeCloseTo(trades.reduce((sum, { net }) => sum + net, config.capital));
  expect(eligible).toBe(trades.length + blocked);
  trades.forEach(({ entry, exit, entryTime, exitTime, entryIndex }, index) => {
    // The stop distance of 40.1 is off the grid of quarter points, so this holds only if prices
    // are rounded. Quarters are exact in binary, which makes the remainder exactly 0.
    expect([entry % 0.25, exit % 0.25]).toEqual([0, 0]);
    expect(entryIndex).toBeGreaterThan(trades[index - 1]?.exitIndex ?? -1);
    expect(sessionClock(entryTime).minute).toSatisfy(minute => minute >= 570 && minute < 700);
    expect(sessionClock(exitTime).minute).toBeLessThanOrEqual(720);
    // An entry exactly 60 minutes after the release is refused too, since the window ends a
    // millisecond later.
    expect(Math.abs(entryTime - release)).toBeGreaterThan(3_600_000);
  });
});
