import { evaluateTestRule } from '../../tables-alerts/conditions/rule';
import type { TestRule, Verdict } from '../../tables-alerts/conditions/types';
import { type BacktestMarketBias, createBacktestMarketBias } from '../bias/backtest-market-bias';
import { combine } from '../combine';
import { historySize } from '../frames';
import { makeTracker } from '../tracker';
import type { HistoryBar, SourceBar, TestTracker } from '../types';
import type { RunPlan } from './plan';

/** What a run knows of the market. It begins anew with each contract and after each hole. */
export interface RunMarket {
  states: Map<string, TestTracker>;
  bias?: BacktestMarketBias;
  /** The rules on the forming bar that held at the latest source bar. */
  holding: Set<TestRule>;
  /** At that bar: the units that closed a bar, the rules that fired, and the readings made. */
  changed: Set<string>;
  fired: Set<TestRule>;
  readings: Map<TestRule, Verdict>;
}

/** What rebuilding the market needs of a plan. */
export type MarketPlan = Pick<RunPlan, 'config' | 'rules' | 'currentRules' | 'frames' | 'asksBias'>;

const profileTypes = ['mode', 'poc', 'vwap'];

/** A market without any history. */
export function emptyMarket({ config, rules, frames, asksBias }: MarketPlan): RunMarket {
  const bias = asksBias ? createBacktestMarketBias(config) : undefined;
  function trackerOf(frame: string): TestTracker {
    const types = rules.filter(rule => rule.frame === frame).map(({ type }) => type);
    const hasProfile = types.some(type => profileTypes.includes(type));
    const onClose = frame === '1m' ? bias?.addMinute : undefined;
    const sameSlot = types.includes('same-slot-volume');
    return makeTracker(frame, sameSlot, historySize, onClose, hasProfile, config.tickSize);
  }
  return {
    states: new Map(frames.map(frame => [frame, trackerOf(frame)])),
    bias,
    holding: new Set(),
    changed: new Set(),
    fired: new Set(),
    readings: new Map(),
  };
}

/** Whether a bar begins a market that knows nothing of the bars before it. */
export const isMarketBreak = (bar: HistoryBar, before: string | undefined): boolean =>
  Boolean(bar.historyBreak) || (before !== undefined && bar.contractCode !== before);

/** Takes a trade in, or the open of a bar: whatever is decided at that open can't see the rest of the bar. */
export function openSourceBar(market: RunMarket, plan: MarketPlan, bar: SourceBar): void {
  const { states, holding, changed, fired, readings } = market;
  const { resolution } = plan.config;
  // Clearing allocates, and most trades leave all three empty.
  if (changed.size) changed.clear();
  if (fired.size) fired.clear();
  if (readings.size) readings.clear();
  for (const frame of plan.frames)
    if (states.get(frame)!.add(bar, resolution, resolution > 0)) changed.add(frame);
  for (const rule of plan.currentRules) {
    const reading = evaluateTestRule(rule, states.get(rule.frame)!);
    readings.set(rule, reading);
    if (reading && (changed.has(rule.frame) || !holding.has(rule))) fired.add(rule);
    if (reading) holding.add(rule);
    else holding.delete(rule);
  }
}

/** Takes in the rest of a bar, once all is decided at its open. */
export function completeSourceBar({ states }: RunMarket, { config }: MarketPlan, bar: SourceBar): void {
  if (config.resolution > 0) for (const tracker of states.values()) tracker.include(bar, config.resolution);
}

/** What a list of conditions says at the latest source bar. */
export function decide({ states, readings, changed, fired }: RunMarket, rules: readonly TestRule[]): Verdict {
  return changed.size + fired.size > 0 && combine(rules, states, readings, changed, fired);
}
