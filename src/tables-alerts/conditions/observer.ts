import { technicalRiskSource } from '../../chart/series/unit-source';
import type { MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { conditionDirection } from './catalog';
import { combineAlertConditions, evaluateCondition, matchingConditions } from './row';
import type { AlertCondition, ObservedRule, Verdict } from './types';

/** A unit whose new bar has changed something, and that bar. */
export interface ChangedUnit {
  frame: string;
  bar: Bar | undefined;
}

/** Hears that a rule has turned true; what it answers stands for the alert until the rule turns false. */
export type RuleListener<Rule, Token> = (
  state: MarketState,
  rule: Rule,
  time: number,
  direction: 'bull' | 'bear' | '',
  changed: readonly ChangedUnit[],
  kind: 'volatility' | undefined,
) => Token | undefined;

interface RuleMemory<Token> {
  /** For each condition the closed bar that it was read on, and its answer. */
  stamps: unknown[];
  values: Verdict[];
  /** Some condition has seen a closed bar. */
  hasData: boolean;
  /** The last certain answer. */
  result?: boolean;
  active?: Token;
}

/**
 * Watches rules on any market and tells when one turns true, and when it turns false again. A rule begins with how it
 * stands: it never alerts at the first look. Its memory belongs to the rule's object and goes away with the market.
 */
export function createCompositeAlertEvaluator<Rule extends ObservedRule, Token = unknown>(
  onAlert: RuleListener<Rule, Token>,
  onEnd?: (state: MarketState, token: Token, time: number) => void,
) {
  const markets = new WeakMap<MarketState, WeakMap<Rule, RuleMemory<Token>>>();

  /** Reads again the conditions whose unit has closed a bar; nothing when none has. */
  function readConditions(
    state: MarketState,
    conditions: readonly AlertCondition[],
    { stamps, values }: RuleMemory<Token>,
    time: number,
  ): ChangedUnit[] | undefined {
    let changed: ChangedUnit[] | undefined;
    for (let i = 0; i < conditions.length; i++) {
      const { frame } = conditions[i];
      const closed = state.series.get(frame)?.closed;
      const bar = closed?.[closed.length - 1];
      // Two 100-tick bars can start in the same millisecond.
      const stamp = frame === 'tick' ? bar : bar?.time;
      if (i < stamps.length && stamps[i] === stamp) continue;
      stamps[i] = stamp;
      values[i] = bar && evaluateCondition(conditions[i], key => technicalRiskSource(state, key, time));
      (changed ??= []).push({ frame, bar });
    }
    return changed;
  }

  function observeRule(
    state: MarketState,
    rule: Rule,
    memory: RuleMemory<Token>,
    time: number,
    prime: boolean,
  ): void {
    const { conditions } = rule;
    const changed = readConditions(state, conditions, memory, time);
    if (!changed) return;
    const { values, hasData, result, active } = memory;
    memory.hasData = memory.stamps.some(stamp => stamp !== undefined);
    const decision = combineAlertConditions(values, conditions);
    if (decision === undefined) return;
    memory.result = decision;
    if (!decision || prime) memory.active = undefined;
    if (prime || decision === (result ?? false)) return;
    if (!decision) {
      if (active !== undefined) guard('alert end', () => onEnd?.(state, active, time));
    } else if (hasData) {
      const matching = matchingConditions(values, conditions);
      const kind = matching.some(({ type }) => type === 'volatility' || type === 'range')
        ? 'volatility'
        : undefined;
      memory.active = guard('alert', () => onAlert(state, rule, time, sideOf(matching), changed, kind));
    }
  }

  /** Looks at the rules at a time; `prime` only notes how they stand. */
  return function observe(state: MarketState, rules: readonly Rule[], time: number, prime = false): void {
    const excluded = state.replayTime === undefined ? 'replay' : 'live';
    let memories = markets.get(state);
    if (!memories) markets.set(state, (memories = new WeakMap()));
    for (const rule of rules) {
      if (!rule.enabled || rule.mode === excluded) continue;
      let memory = memories.get(rule);
      if (!memory) memories.set(rule, (memory = { stamps: [], values: [], hasData: false }));
      observeRule(state, rule, memory, time, prime);
    }
  };
}

/** The side on which conditions agree. */
function sideOf(conditions: readonly AlertCondition[]): 'bull' | 'bear' | '' {
  const sides = conditions.map(conditionDirection);
  const [isUp, isDown] = [sides.includes(1), sides.includes(-1)];
  if (isUp === isDown) return '';
  return isUp ? 'bull' : 'bear';
}
