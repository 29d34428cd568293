import type { BiasVerdicts } from '../bias/verdicts';
import type { HistoryBar } from '../types';
import { createEventCaps } from './events';
import { emptyMarket, type RunMarket } from './market';
import { planRun, type RunPlan } from './plan';
import type { BacktestConfig, BacktestResult, TestPosition } from './types';

/** All that a run holds between two source bars. */
export interface RunState {
  plan: RunPlan;
  market: RunMarket;
  eventCapAt(time: number): number;
  verdicts?: BiasVerdicts;
  /** Of entries by bias: the table refused the last reading, and the newest bar made it agree. */
  wasRefused: boolean;
  signals: boolean;
  result: BacktestResult;
  position?: TestPosition;
  contractCode?: string;
  /** The latest bar inside the test period, and its position. */
  last?: HistoryBar;
  lastIndex: number;
}

/** A run before its first bar. Fails in French on a configuration that can't be run. */
export function startRun(config: BacktestConfig, verdicts?: BiasVerdicts): RunState {
  const plan = planRun(config);
  const noCounts = () => ({ threshold: 0, unavailable: 0 });
  return {
    plan,
    market: emptyMarket(plan),
    eventCapAt: createEventCaps(config.events, config.eventPolicies),
    verdicts,
    wasRefused: false,
    signals: false,
    lastIndex: -1,
    result: {
      trades: [],
      balance: config.capital,
      eligible: 0,
      blocked: 0,
      biasBlocked: { opposite: 0, selection: 0, unavailable: 0 },
      volatilityBlocked: noCounts(),
      rangeBlocked: noCounts(),
      changeBlocked: noCounts(),
      lastRangeBlocked: noCounts(),
      ambiguous: 0,
      missing: 0,
    },
  };
}
