/*
 * Works out how many contracts a scenario shows for each account, and why when there are none.
 * Real accounts take precedence over simulated ones, and at most one row receives a quantity while
 * the others show 0 beside their capacity. That quantity comes from the trade call, capped by the
 * account, except in the simulation fallback, which uses the account's own quantity.
 */
import { decimal } from '../../shell/formats';
import type { SizingRow } from '../sizing/types';
import { journalHistoryIssue } from './history-issue';
import { matchingSizingAccount } from './sizing-account';
import type { PositionSizing, QuantityRow, TradeCall, TradeQuantity } from './types';

const dollars = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** Stands for a proposal of 0 that nothing but the missing confirmation explains. */
export const unconfirmedEntry = 'Entrée non confirmée';

/** What a quantity is proposed from. */
export interface QuantityGuide {
  /** The trade call, when the scenario is the same trade. */
  decision?: TradeCall;
  /** The account that the journal sizes for. */
  accountKey?: string;
  /** French text: why there is no trade call on this side. */
  reason?: string;
}

/** Why an account is proposed nothing, in French. */
function quantityLimit({ probability }: PositionSizing, row: SizingRow): string {
  const { maximum, quantity, remainingBudget, effectiveRiskPerContract, constraints } = row;
  // An unknown risk per contract can't show that the budget is too small, so it doesn't count as
  // over budget.
  const isOverBudget = effectiveRiskPerContract !== undefined && remainingBudget < effectiveRiskPerContract;
  // The order sets which cause is named when several hold: contract ceiling, budget, margin, then
  // history.
  if (maximum === 0) return 'Plafond de contrats atteint';
  if (quantity === 0 && isOverBudget) return 'Budget insuffisant';
  const lacksMargin = constraints.some(text =>
    /Marge initiale insuffisante|Marge disponible nulle/.test(text),
  );
  if (quantity === 0 && lacksMargin) return 'Marge insuffisante';
  const history = journalHistoryIssue(probability);
  if (history) return history.label;
  // With a quantity above 0 the account has room, so only the confirmation of the entry is
  // lacking.
  return quantity === 0 ? 'Limite du compte' : unconfirmedEntry;
}

function describeRow(row: QuantityRow, { constraints }: SizingRow): string {
  const { label, simulated, quantity, capacity, remainingBudget, effectiveRiskPerContract: risk } = row;
  const plural = quantity > 1 ? 's' : '';
  const parts = [
    `${label} · ${quantity} ${simulated ? 'simulé' : 'proposé'}${plural}`,
    capacity !== quantity && `capacité indicative ${capacity}`,
    `budget disponible ${dollars(remainingBudget)} USD`,
    risk !== undefined && `risque par contrat ${dollars(risk)} USD`,
  ];
  return `${parts.filter(Boolean).join(' · ')}. ${constraints.join(' ')}`;
}

/** How many contracts a scenario would have: those of the trade call, else none. */
export function journalTradeQuantity(report: PositionSizing, guide: QuantityGuide): TradeQuantity {
  const real = report.rows.filter(({ simulated }) => !simulated);
  const chosen = real.length ? real : report.rows;
  // Without a real account, exactly one simulation may stand in. Several are separate budgets, so
  // none is picked for the user.
  if (!real.length && chosen.length !== 1)
    return {
      available: false,
      text: 'Qté — · choisir un compte',
      detail:
        'Choisis un compte pour calculer sa quantité. Les simulations représentent des budgets indépendants.',
      rows: [],
    };

  const { decision, accountKey, reason } = guide;
  const fallback = report.simulationFallback ? chosen[0] : undefined;
  // The fallback comes first, then the account that the call was sized for, then the journal's own
  // account.
  const account =
    fallback ??
    matchingSizingAccount(chosen, decision?.sizing) ??
    matchingSizingAccount(chosen, { key: accountKey });
  const suggested = decision?.sizing?.suggested ?? 0;
  // An account that holds 3 with a call for 2 gives 2. Without a call the suggestion is 0, and so
  // is the result.
  const proposed = fallback?.quantity ?? (account ? Math.min(account.quantity, suggested) : 0);
  const isConditional = proposed > 0 && (account?.conditional || decision?.sizing?.conditional);
  const kind = account?.simulated ? 'simulée' : isConditional ? 'conditionnelle' : 'proposée';

  // When no account matched, a single candidate can still explain the zero. With several, no
  // reason is given.
  const limited = account ?? (chosen.length === 1 ? chosen[0] : undefined);
  const rows = chosen.map((row): QuantityRow => {
    const { key, label, conditional, simulated, remainingBudget, effectiveRiskPerContract: risk } = row;
    // Compared by reference, so the matched account must be an element of chosen itself.
    const quantity = row === account ? proposed : 0;
    // Zero contracts risk 0 even when the risk per contract is unknown. Otherwise an unknown risk
    // stays undefined, and 2 contracts at 150 give 300.
    return {
      key,
      label,
      quantity,
      conditional,
      simulated,
      remainingBudget,
      capacity: row.quantity,
      executableQuantity: simulated ? 0 : Math.min(quantity, row.executableQuantity),
      riskAmount: quantity === 0 ? 0 : risk && risk * quantity,
      effectiveRiskPerContract: risk,
    };
  });
  return {
    available: true,
    proposed,
    text: `Qté ${kind} : ${proposed}`,
    reason: proposed === 0 && limited ? quantityLimit(report, limited) : undefined,
    detail: [reason, ...rows.map((row, index) => describeRow(row, chosen[index]))].filter(Boolean).join(' '),
    rows,
  };
}
