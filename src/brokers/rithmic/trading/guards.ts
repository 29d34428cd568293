import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { endOfLimits, hasLimits } from '../../../trading/accounts/end-of-limits';
import type { AccountHolding, Departure } from '../../../trading/accounts/types';
import { type ActionResult, accepted, unsent } from '../../../trading/action-result';
import type { Dangers } from '../../../trading/dangers/dangers';
import { createLostLimits, type GuardedAccount, unwatchedText } from '../../../trading/dangers/lost-limits';
import { followUnreadPositions } from '../../../trading/dangers/unread-positions';
import { tellWaitingLimit } from '../../../trading/dangers/waiting-limit';
import { askQuestion } from '../../../trading/desk/question';
import type { RiskLiquidation, WatchedAccount } from '../../../trading/risk/types';
import { openPositions } from '../../lane/account-holding';
import { lastSight } from '../../lane/held-elsewhere';
import { awayText } from '../connection';
import { rithmicEvery, rithmicLate, rithmicPromise } from '../times';
import type { RithmicCore } from './core';
import { followLimitClose, type LimitClose } from './limit-close';
import { rithmicRiskMetrics } from './metrics';
import { hasLists, holding, inTime, onSameRelay, type RithmicSnapshot } from './state';

/** The symbols, by expiry, in which a snapshot holds something that a rule concerns. */
function concerned({ positions, orders }: RithmicSnapshot, rule: RiskLiquidation): Map<string, string> {
  const rows = [...positions, ...orders].filter(
    ({ conId }) => rule.key !== 'trade' || conId === rule.contractId,
  );
  return new Map(rows.map(({ conId, symbol }) => [conId, symbol]));
}

/** The reached limit of an account whose positions can't be sold before the market opens. */
function waitingRule(core: RithmicCore, key: AccountKey): RiskLiquidation | undefined {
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
  /** The last close of an expiry has had its time. */
  const isDue = (expiry: string) =>
    steadyNow() - (flatSentAt.get(expiry) ?? Number.NEGATIVE_INFINITY) >= rithmicLate.limitClose;

  /** `closes` are those that are told already, by expiry. */
  async function liquidate(
    rule: RiskLiquidation,
    active: () => boolean,
    closes: ReadonlyMap<string, LimitClose>,
  ): Promise<ActionResult> {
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
      // What can't be sold now keeps its stops; entries must not wait for the opening.
      const isClosed = core.hours.isClosed();
      if (isClosed && (!read || holding(snapshot, expiry).position)) continue;
      if (!isDue(expiry)) continue;
      const sentAt = steadyNow();
      attemptAt = sentAt;
      const close = isClosed ? undefined : (closes.get(expiry) ?? followLimitClose(core, key, symbol, rule));
      const result = await (close
        ? core.mutate(key, 'flat', { symbol, auto: true }, close.left)
        : core.mutate(key, 'cancel-contract', { symbol }));
      close?.ended(result);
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
      // Its turn may be long in coming: the trader hears of that, too.
      const closes = new Map<string, LimitClose>();
      const snapshot = core.hours.isClosed() ? undefined : state.read(key);
      for (const [expiry, symbol] of snapshot ? concerned(snapshot, rule) : [])
        if (isDue(expiry)) closes.set(expiry, followLimitClose(core, key, symbol, rule));
      const result = await lanes.exit(key, active, () => liquidate(rule, active, closes));
      // Those that it didn't come to haven't left.
      const rest = result.outcome === 'accepted' ? unsent(result.text) : result;
      for (const { ended } of closes.values()) ended(rest);
      core.report({ ...result, technical: true });
      return result.confirmed === true;
    },
  };
}

/** What an account holds, as its last read has it. */
export function rithmicHolding(
  { state, profiles }: RithmicCore,
  key: AccountKey,
): AccountHolding | undefined {
  const snapshot = state.fresh(key);
  if (!snapshot?.positionsReady) return undefined;
  const { positions, orders, begun } = snapshot;
  return {
    name: state.account(key)!.label,
    positions: openPositions(positions, orders),
    hasOrders: orders.length > 0,
    isLimited: hasLimits(profiles.live(key, rithmicRiskMetrics(state, key))),
    readAt: begun,
  };
}

/** What the trader must know before the watch over these accounts ends. */
export function unwatchedLimits(
  { state, profiles, sentOrders }: RithmicCore,
  keys: readonly AccountKey[],
  departure: Departure = 'relay',
): string[] {
  return keys.flatMap(key => {
    const { positions = [], orders = [], begun = 0 } = state.read(key) ?? {};
    return endOfLimits(departure, {
      name: state.account(key)?.label ?? 'Rithmic',
      risk: profiles.live(key, rithmicRiskMetrics(state, key)),
      isOpen: positions.length > 0,
      mayOpen: orders.some(({ status }) => status !== 'PendingCancel') || sentOrders.hasEntered(key, begun),
    });
  });
}

/**
 * Makes what has the end of a watch told that a silent relay has ended, with the positions that it hides; it wants the
 * watched accounts each second.
 */
export function followLostLimits(core: RithmicCore, dangers: Pick<Dangers, 'watch'>) {
  const { state, guarded } = core;
  const follow = createLostLimits(dangers);
  const followUnread = followUnreadPositions(dangers, state.isUnread);
  const seen = (key: AccountKey) =>
    (state.read(key)?.positions ?? []).map(({ conId, symbol, quantity }) => ({
      account: key,
      contract: conId,
      about: `${state.account(key)?.label} · ${symbol}`,
      quantity,
      reason: (state.account(key)?.isAway ? awayText : state.read(key)?.error) ?? '',
    }));
  const guardedAccount = (key: AccountKey): GuardedAccount => ({
    account: key,
    text: `${state.account(key)?.label} · ${unwatchedText(
      Boolean(state.read(key)?.positions.length),
      'Vérifie le relais et Rithmic Trader Pro.',
    )}`,
    isWanted: () => guarded().includes(key) && state.account(key) !== undefined,
    isReached: () => state.ready(key),
    lastRead: () => state.read(key)?.begun ?? 0,
    isGuarded() {
      const { positions = [], orders = [], outdated, begun = 0 } = state.read(key) ?? {};
      const isStale = outdated === true || core.sentOrders.isSince(key, begun);
      const mayHold = isStale || positions.length > 0 || orders.length > 0;
      return mayHold && hasLimits(core.profiles.live(key, rithmicRiskMetrics(state, key)));
    },
  });
  return (keys: readonly AccountKey[]): void => {
    followUnread(keys.flatMap(seen));
    for (const key of keys)
      tellWaitingLimit(dangers, key, state.account(key)?.label ?? 'Rithmic', () => waitingRule(core, key));
    follow(keys.map(guardedAccount));
  };
}

/**
 * Whether the relay of these accounts may be left: at once, unless a position would go out of sight with it. The other
 * windows leave it too, so it may be one that only they watch. `elsewhere` is what they would say of their limits.
 */
export async function mayLeaveRelay(
  core: RithmicCore,
  served: readonly AccountKey[],
  elsewhere: readonly string[],
): Promise<boolean> {
  const { state, guarded } = core;
  await Promise.all(served.map(key => inTime(state.refresh(key))));
  const positions = served.flatMap(key =>
    (state.read(key)?.positions ?? []).map(row => lastSight(state.account(key)!.label, row)),
  );
  const limits = unwatchedLimits(
    core,
    served.filter(key => guarded().includes(key)),
  );
  const lines = [...new Set([...positions, ...limits, ...elsewhere])];
  return (
    !lines.length ||
    askQuestion({ title: 'Déconnecter ce relais ?', lines, yes: 'Déconnecter', no: 'Rester' })
  );
}
