import { candleRatios } from '../../market-time/indicators/candle-metrics';
import { rsi } from '../../market-time/indicators/oscillators';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { unitIndicatorResult } from '../alerts/unit-alert-rules';
import { average } from './average';
import { joinVerdicts } from './join';
import { evaluateTestRule } from './rule';
import type { AlertCondition, ConditionUnit, Verdict } from './types';

/**
 * Whether a condition holds at the last closed bar of its unit; undefined where that cannot be known. `units` gives the
 * bars of a unit.
 */
export function evaluateCondition(
  condition: AlertCondition,
  units: (frame: string) => ConditionUnit | undefined,
): Verdict {
  const { type, frame } = condition;
  // A failing detector must neither break an order check nor silence the other alerts.
  return guard(`condition ${type}`, () => {
    const unit = units(frame);
    if (!unit?.closed.length) return undefined;
    return Object.hasOwn(ownReadings, type)
      ? ownReadings[type]!(condition, unit.closed)
      : unitIndicatorResult(condition, unit).matched;
  });
}

type Reading = (condition: AlertCondition, closed: readonly Bar[]) => Verdict;

const lastOf = (closed: readonly Bar[]) => closed[closed.length - 1];

/** Whether the last close is on the wanted side of a price. */
function isBeyond(closed: readonly Bar[], price = Number.NaN, direction = 1): Verdict {
  return Number.isFinite(price) ? (lastOf(closed).c - price) * direction > 0 : undefined;
}

/** Whether a value reaches the threshold, or stays within it. */
function compares(value: number | null, { threshold, comparison }: AlertCondition): Verdict {
  if (value === null || !Number.isFinite(value) || !Number.isFinite(threshold)) return undefined;
  return comparison === 'maximum' ? value <= threshold! : value >= threshold!;
}

const ownReadings: Partial<Record<string, Reading>> = {
  'price-level': ({ threshold, direction }, closed) => isBeyond(closed, threshold, direction),
  'price-side': ({ length, family, direction }, closed) =>
    isBeyond(closed, average(closed, length, family), direction),
  'rsi-zone': (condition, closed) => compares(rsi(closed, condition.length), condition),
  volatility: (condition, closed) =>
    compares(candleRatios(closed, lastOf(closed), false).rangeRatio, condition),
  range: (condition, closed) => evaluateTestRule({ ...condition, type: 'bar-range' }, { closed }),
  change: (condition, closed) => evaluateTestRule({ ...condition, type: 'bar-change' }, { closed }),
};

/** Joins the answers of a list of conditions from left to right; undefined for an empty list. */
export function combineAlertConditions(
  values: readonly Verdict[],
  conditions: readonly AlertCondition[],
): Verdict {
  let result = values[0];
  for (let i = 1; i < values.length; i++) result = joinVerdicts(result, values[i], conditions[i].join);
  return result;
}

/** The conditions that make a list true: those of an "and" that failed don't count. */
export function matchingConditions(
  values: readonly Verdict[],
  conditions: readonly AlertCondition[],
): AlertCondition[] {
  let matching: AlertCondition[] = [];
  conditions.forEach((condition, i) => {
    const isAnd = i > 0 && condition.join !== 'or';
    if (isAnd && !(values[i] && matching.length)) matching = [];
    else if (values[i]) matching.push(condition);
  });
  return matching;
}
