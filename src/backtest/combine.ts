import { joinVerdicts } from '../tables-alerts/conditions/join';
import { evaluateTestRule } from '../tables-alerts/conditions/rule';
import { conditionTypes } from '../tables-alerts/conditions/rule-types';
import type { TestRule, TestSeries, Verdict } from '../tables-alerts/conditions/types';

const eventTypes = new Set(conditionTypes.filter(({ atClose }) => atClose).map(({ key }) => key));

/**
 * Joins a list of conditions from left to right into one decision. `results` holds the readings of this source bar and
 * takes the missing ones, `changed` the units that closed a bar at it, `currentSignals` the rules on the forming bar that
 * fired at it. Where nothing is new, the decision is no.
 */
export function combine(
  rules: readonly TestRule[],
  states: ReadonlyMap<string, TestSeries>,
  results: Map<TestRule, Verdict>,
  changed: ReadonlySet<string>,
  currentSignals: ReadonlySet<TestRule>,
): Verdict {
  const isCurrent = ({ bar }: TestRule) => bar === 'current';
  if (!rules.some(rule => (isCurrent(rule) ? currentSignals.has(rule) : changed.has(rule.frame))))
    return false;
  const closedOnly = !rules.some(isCurrent);

  function read(rule: TestRule): Verdict {
    // An event belongs to the moment at which its bar closes.
    if (closedOnly && eventTypes.has(rule.type) && !changed.has(rule.frame)) return false;
    if (!results.has(rule)) {
      const series = states.get(rule.frame);
      results.set(rule, series && evaluateTestRule(rule, series));
    }
    return results.get(rule);
  }

  return rules.slice(1).reduce((joined, rule) => joinVerdicts(joined, read(rule), rule.join), read(rules[0]));
}
