import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, unsent } from '../../../trading/action-result';
import type { RiskLiquidation, WatchedAccount } from '../../../trading/risk/types';
import { rithmicEvery, rithmicLate, rithmicPromise } from '../times';
import type { RithmicCore } from './core';
import { rithmicRiskMetrics } from './metrics';
import { hasLists, holding, onSameRelay, type RithmicSnapshot } from './state';

/** The symbols, by expiry, in which a snapshot holds something that a rule concerns. */
function concerned({ positions, orders }: RithmicSnapshot, rule: RiskLiquidation): Map<string, string> {
  const rows = [...positions, ...orders].filter(
    ({ conId }) => rule.key !== 'trade' || conId === rule.contractId,
  );
  return new Map(rows.map(({ conId, symbol }) => [conId, symbol]));
}

/** The reached limit of an account whose positions can't be sold before the market opens. */
export function waitingRule(core: RithmicCore, key: AccountKey): RiskLiquidation | undefined {
  const isWaiting =
    core.hours.isClosed() && core.guarded().includes(key) && core.state.read(key)?.positions.length;
  return isWaiting ? core.profiles.live(key, rithmicRiskMetrics(core.state, key)).liquidation : undefined;
}

/** A Rithmic account as the limit watch sees it. */
export function watchedRithmicAccount(core: RithmicCore, key: AccountKey): WatchedAccount {
  const { state, lanes } = core;
  const isGuarded = () => core.guarded().includes(key);
  const flatSentAt = new Map<string, number>();
  let attemptAt = Number.NEGATIVE_INFINITY;

  async function liquidate(rule: RiskLiquidation, active: () => boolean): Promise<ActionResult> {
    const unread = unsent('Actualisation Rithmic nécessaire avant liquidation.');
    const read = await Promise.race([
      state.refresh(key),
      pause(rithmicPromise.limitRead).then(() => undefined),
    ]);
    // The relay trades against what it reads itself: the last known lists tell which contracts to close.
    let snapshot = read ?? state.read(key);
    if (!snapshot) return unread;
    let failure: ActionResult | undefined;
    for (const [expiry, symbol] of concerned(snapshot, rule)) {
      if (!active()) return unsent('La surveillance du compte Rithmic a changé.');
      const sentAt = steadyNow();
      // What can't be sold now keeps its stops; entries must not wait for the opening.
      const isClosed = core.hours.isClosed();
      if (isClosed && (!read || holding(snapshot, expiry).position)) continue;
      if (sentAt - (flatSentAt.get(expiry) ?? Number.NEGATIVE_INFINITY) < rithmicLate.limitClose) continue;
      attemptAt = sentAt;
      const result = await (isClosed
        ? core.mutate(key, 'cancel-contract', { symbol })
        : core.mutate(key, 'flat', { symbol, auto: true }));
      if (result.outcome !== 'refused') flatSentAt.set(expiry, sentAt);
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
    metrics: () => (isGuarded() && !waitingRule(core, key) ? rithmicRiskMetrics(state, key) : undefined),
    exposed,
    busy: () =>
      !state.account(key)?.trading ||
      lanes.exiting(key) ||
      steadyNow() - attemptAt < rithmicEvery.liquidation,
    async exit(rule) {
      const active = onSameRelay(state, key, isGuarded);
      const result = await lanes.exit(key, active, () => liquidate(rule, active));
      core.report({ ...result, technical: true });
      return result.confirmed === true;
    },
  };
}
