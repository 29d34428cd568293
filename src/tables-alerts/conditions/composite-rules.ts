import { frames } from '../../market-time/time/frames';
import { alertConditionTypes, conditionType } from './catalog';
import type { AlertCondition, CompositeAlertRule } from './types';

const knownTypes = new Set(alertConditionTypes.map(({ key }) => key));
const frameLabels = new Map(frames.map(({ key, label }) => [key, label]));

/** Whether something stored is a condition of a known type and unit. */
export const isCondition = (row: Partial<AlertCondition> | null): row is AlertCondition =>
  knownTypes.has(row?.type ?? '') && frameLabels.has(row?.frame ?? '');

/** The sound ones among stored rules. */
export function readCompositeRules(stored: unknown): readonly CompositeAlertRule[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(
    (rule: Partial<CompositeAlertRule> | null) =>
      rule?.id &&
      rule.name &&
      Array.isArray(rule.conditions) &&
      rule.conditions.length &&
      rule.conditions.every(isCondition),
  );
}

/** The rules with one of them changed, or added as the last one. */
export function withRule(
  rules: readonly CompositeAlertRule[],
  rule: CompositeAlertRule,
): readonly CompositeAlertRule[] {
  const index = rules.findIndex(({ id }) => id === rule.id);
  return index < 0 ? [...rules, rule] : rules.with(index, { ...rule, enabled: rules[index].enabled });
}

// Storages give the fields of a record back in an order of their own.
const signature = ({ conditions, ...rule }: CompositeAlertRule) =>
  JSON.stringify([Object.entries(rule).sort(), conditions.map(row => Object.entries(row).sort())]);

/**
 * A newly read list in which every rule that has not changed is still the same object: what is remembered of a rule
 * belongs to its object. The very same list comes back without news.
 */
export function keepRules(
  known: readonly CompositeAlertRule[],
  next: readonly CompositeAlertRule[],
): readonly CompositeAlertRule[] {
  const byId = new Map(known.map(rule => [rule.id, rule]));
  const kept = next.map(rule => {
    const old = byId.get(rule.id);
    return old && signature(old) === signature(rule) ? old : rule;
  });
  return kept.length === known.length && kept.every((rule, i) => rule === known[i]) ? known : kept;
}

/** The conditions of a rule in words. */
export function describeConditions(conditions: readonly AlertCondition[]): string {
  return conditions
    .map(({ join, type, frame }, i) => {
      const joint = i === 0 ? '' : join === 'or' ? ' OU ' : ' ET ';
      return `${joint}${conditionType(type)?.label} · ${frameLabels.get(frame)}`;
    })
    .join('');
}
