/*
 * Decides whether the next entry of a scope may carry a TP and an SL, and stores or clears the
 * levels for it. Saving runs the same check again on a context read anew from the desk, so nothing
 * is written once the account is grouped, holds a position or has an order. The desk keeps the
 * levels under the scope's key.
 */
import { accepted, refused } from '../../../trading/action-result';
import type { BracketLevel } from '../../../trading/targets/types';
import { contextOf, type RelayDesk } from '../relay-desk';
import { scopeKey } from '../scope';
import type { BrokerChartContext, Planned, RelayResult, RelayScope } from '../types';
import { preparedText } from './distances';
import { microText, stockText, unsyncedText } from './fields';

/** The scope whose next entry can take a TP and an SL along. */
export function brokerEntryProtectionPlan(
  context: BrokerChartContext | undefined,
  grouped: boolean,
): Planned<{ scope: RelayScope }> {
  if (context?.equity) return { error: stockText };
  if (context?.micro) return { error: microText };
  if (!context?.scope || !context.canSend) return { error: unsyncedText };
  // Any non-zero quantity counts, short ones too, and so does any order of the context, whether
  // protective or not.
  if (grouped || context.position?.quantity || context.orders.length)
    return {
      error: 'Prépare le TP/SL sur un compte individuel à plat, sans ordre actif sur cette échéance.',
    };
  if (context.provider === 'IBKR' && !context.snapshot?.entryBrackets)
    return { error: 'Le TP/SL avant l’entrée requiert la mise à jour du relais IBKR.' };
  return { scope: context.scope };
}

/** Keeps the levels for the scope's next entries; none clears them. */
export function saveBrokerEntryProtection(
  desk: RelayDesk,
  scope: RelayScope,
  typed: Planned<{ levels: BracketLevel[] }>,
): RelayResult {
  if (brokerEntryProtectionPlan(contextOf(desk, scope), desk.grouped()).error)
    return refused('Le compte, l’échéance ou les ordres ont changé. Rouvre Régler TP/SL.');
  if (typed.error !== undefined) return refused(typed.error);
  const { levels } = typed;
  // An empty list deletes the key instead of storing an empty array, so a scope without levels has
  // no entry in the map.
  if (levels.length) desk.entryProtections.set(scopeKey(scope), levels);
  else desk.entryProtections.delete(scopeKey(scope));
  desk.changed();
  return accepted(levels.length ? preparedText(levels) : 'Réglage TP/SL de l’entrée effacé.');
}
