import { technicalRiskSource } from '../../chart/series/unit-source';
import type { MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { conditionDirection } from './catalog';
import { createMarketMemory } from './market-memory';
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

/** For each condition the closed bar that it was read on, and its answer. */
interface Readings {
  stamps: readonly unknown[];
  values: readonly Verdict[];
}

interface RuleMemory<Token> extends Readings {
  /** Some condition has seen a closed bar. */
  hasData: boolean;
  /** The last certain answer. */
  result?: boolean;
  active?: Token;
}

const nothingRead = { stamps: [], values: [], hasData: false };

/**
 * Watches rules on any market and tells when one turns true, and when it turns false again. A rule begins with how it
 * stands: it never alerts at the first look. Its memory belongs to the rule's object.
 */
export function createCompositeAlertEvaluator<Rule extends ObservedRule, Token = unknown>(
  onAlert: RuleListener<Rule, Token>,
  onEnd?: (state: MarketState, token: Token, time: number) => void,
) {
  const memoriesOf = createMarketMemory<Rule, RuleMemory<Token>>();

  /** Reads again the conditions whose unit has closed a bar; nothing when none has. */
  function readConditions(
    state: MarketState,
    conditions: readonly AlertCondition[],
    known: Readings,
    time: number,
  ): (Readings & { changed: ChangedUnit[] }) | undefined {
    let read: { stamps: unknown[]; values: Verdict[]; changed: ChangedUnit[] } | undefined;
    for (let i = 0; i < conditions.length; i++) {
      const { frame } = conditions[i];
      const closed = state.series.get(frame)?.closed;
      const bar = closed?.[closed.length - 1];
      // Two 100-tick bars can start in the same millisecond.
      const stamp = frame === 'tick' ? bar : bar?.time;
      if (i < known.stamps.length && known.stamps[i] === stamp) continue;
      read ??= { stamps: [...known.stamps], values: [...known.values], changed: [] };
      read.stamps[i] = stamp;
      read.values[i] = bar && evaluateCondition(conditions[i], key => technicalRiskSource(state, key, time));
      read.changed.push({ frame, bar });
    }
    return read;
  }

  function observeRule(
    state: MarketState,
    rule: Rule,
    memories: Map<Rule, RuleMemory<Token>>,
    time: number,
    prime: boolean,
  ): void {
    const { conditions } = rule;
    const known: RuleMemory<Token> = memories.get(rule) ?? nothingRead;
    const read = readConditions(state, conditions, known, time);
    if (!read) return;
    const { stamps, values, changed } = read;
    const { hasData, result, active } = known;
    const memory: RuleMemory<Token> = {
      ...known,
      stamps,
      values,
      hasData: stamps.some(stamp => stamp !== undefined),
    };
    memories.set(rule, memory);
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
    const memories = memoriesOf(state);
    for (const rule of rules) {
      if (!rule.enabled || rule.mode === excluded) continue;
      observeRule(state, rule, memories, time, prime);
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
