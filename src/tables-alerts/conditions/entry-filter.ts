import { combineAlertConditions, evaluateCondition } from './row';
import type { AlertCondition, ConditionUnit } from './types';

/** The side of an order. */
export type EntrySide = 'buy' | 'sell';

/** What must hold before a position is opened or added to, by side. */
export interface EntryFilters {
  conditionalEntries?: Partial<
    Record<EntrySide, { enabled: boolean; conditions: readonly AlertCondition[] } | undefined>
  >;
}

/** Whether entries on a side have conditions; without a side, whether those on either have. */
export function hasConditionalEntry({ conditionalEntries }: EntryFilters, side?: EntrySide): boolean {
  const sides: EntrySide[] = side ? [side] : ['buy', 'sell'];
  return sides.some(wanted => conditionalEntries?.[wanted]?.enabled === true);
}

/**
 * Why an entry on a side is refused; undefined when it is allowed. `series` gives the bars of a unit with its tick size
 * and levels.
 */
export function conditionalEntryBlock(
  config: EntryFilters,
  side: EntrySide,
  series: (frame: string) => ConditionUnit | undefined = () => undefined,
): string | undefined {
  if (!hasConditionalEntry(config, side)) return undefined;
  const { conditions } = config.conditionalEntries![side]!;
  const values = conditions.map(condition => evaluateCondition(condition, series));
  const decision = combineAlertConditions(values, conditions);
  if (decision) return undefined;
  const reason = decision === false ? 'Conditions non remplies.' : 'Conditions ou données indisponibles.';
  return `${side === 'buy' ? 'Long' : 'Short'} seulement si · ${reason}`;
}
