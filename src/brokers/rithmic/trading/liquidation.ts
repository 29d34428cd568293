import type { AccountKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, unsent } from '../../../trading/action-result';
import type { RiskLiquidation, WatchedAccount } from '../../../trading/risk/types';
import { onSameRelay } from './entries';
import { rithmicRiskMetrics } from './metrics';
import { closePatience } from './overdue';
import { hasLists, type RithmicSnapshot } from './state';
import type { RithmicCore } from './types';

const attemptPause = 5000;

/** The symbols, by expiry, in which a snapshot holds something that a rule concerns. */
function concerned({ positions, orders }: RithmicSnapshot, rule: RiskLiquidation): Map<string, string> {
  const rows = [...positions, ...orders].filter(
    ({ conId }) => rule.key !== 'trade' || conId === rule.contractId,
  );
  return new Map(rows.map(({ conId, symbol }) => [conId, symbol]));
}

/** A Rithmic account as the limit watch sees it. `tell` hears how each liquidation went. */
export function watchedRithmicAccount(
  core: RithmicCore,
  key: AccountKey,
  tell: (result: ActionResult) => void,
): WatchedAccount {
  const { state, lanes } = core;
  const isGuarded = () => core.guarded().includes(key);
  const flatSentAt = new Map<string, number>();
  let attemptAt = 0;

  async function liquidate(rule: RiskLiquidation, active: () => boolean): Promise<ActionResult> {
    const unread = unsent('Actualisation Rithmic nécessaire avant liquidation.');
    let snapshot = await state.refresh(key);
    if (!hasLists(snapshot)) return unread;
    let failure: ActionResult | undefined;
    for (const [expiry, symbol] of concerned(snapshot, rule)) {
      if (!active()) return unsent('La surveillance du compte Rithmic a changé.');
      if (Date.now() - (flatSentAt.get(expiry) ?? 0) < closePatience) continue;
      const result = await core.mutate(key, 'flat', { symbol, auto: true });
      if (result.outcome !== 'refused' && !result.overdue) flatSentAt.set(expiry, Date.now());
      // One expiry that fails must not keep the others open.
      if (result.outcome !== 'accepted') failure ??= result;
    }
    if (failure) return failure;
    snapshot = state.fresh(key);
    const isFlat = hasLists(snapshot) && !concerned(snapshot, rule).size;
    if (isFlat) flatSentAt.clear();
    // An order without an answer may still open a position, which the limit must then close too.
    if (!isFlat || core.overdue.has(key)) return accepted('Liquidation Rithmic en attente de confirmation.');
    return accepted('Liquidation de risque Rithmic confirmée.', { confirmed: true });
  }

  function exposed(): boolean {
    const snapshot = state.fresh(key);
    return !hasLists(snapshot) || snapshot.positions.length + snapshot.orders.length > 0;
  }

  return {
    id: key,
    metrics: () => (isGuarded() ? rithmicRiskMetrics(state, key) : undefined),
    exposed,
    busy: () => !state.ready(key) || lanes.exiting(key) || Date.now() - attemptAt < attemptPause,
    async exit(rule) {
      attemptAt = Date.now();
      const active = onSameRelay(core, key, isGuarded);
      const result = await lanes.exit(key, active, () => liquidate(rule, active));
      tell({ ...result, technical: true });
      return result.confirmed === true;
    },
  };
}
