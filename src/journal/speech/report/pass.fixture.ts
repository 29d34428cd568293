import type { PassGrades, TradeCall } from '../../grades/types';
import { testJournal, testMarket } from '../../pass/market.fixture';
import type { JournalPass } from '../../pass/record';
import type { PassTrade, ReadyProjection } from '../../trade/types';

/** A morning of New York within the test market. */
export const morning = Date.parse('2026-03-05T10:20-05:00');

/** What a pass of that morning knows without the features that may be missing. */
export function testPass(): JournalPass {
  // A replay's prices are as fresh as live ones.
  const state = testMarket(morning, { replay: true });
  const { journal, run } = testJournal(() => state);
  run();
  return journal.latest(state, morning)!;
}

/** The same with a part of what the trade and the grades say. */
export function withTrade(
  pass: JournalPass,
  trade: Partial<PassTrade> = {},
  grades: Partial<PassGrades> = {},
): JournalPass {
  return {
    ...pass,
    trade: { execution: { key: '5m', minutes: 5, bars: [] }, entry: {}, sizing: {}, ...trade } as PassTrade,
    grades: { markerAllowed: true, ...grades },
  };
}

/** A long with a limit at 20 000, its target 30 points above and its stop 20 points below. */
export function testCall(change: Partial<TradeCall> = {}): TradeCall {
  const call: Partial<TradeCall> = {
    side: 'buy',
    entry: 20_000,
    target: 20_030,
    stop: 19_980,
    durationMs: 1_800_000,
    orderType: 'limit',
    marketImmediate: false,
    window: '30 minutes',
    levels: [
      { kind: 'target', tag: 'TP 1', price: 20_030 },
      { kind: 'stop', tag: 'SL 1', price: 19_980 },
    ],
    levelAnalysis: {
      basis: { rewardRisk: 1.5, actualRewardRisk: 1.5, rewardRiskMet: true },
    } as ReadyProjection,
    entryPolicy: { reason: 'Support testé.' } as TradeCall['entryPolicy'],
    ...change,
  };
  return call as TradeCall;
}
