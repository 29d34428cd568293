import { steadyNow } from '../../../shell/steady-clock';
import { type AccountKey, ibkrAccountId, ibkrKey } from '../../../trading/accounts/account-key';
import { endOfLimits, hasLimits, leftAtRelay } from '../../../trading/accounts/end-of-limits';
import type { AccountHolding, Departure } from '../../../trading/accounts/types';
import { createLostLimits, type GuardedAccount, unwatchedText } from '../../../trading/dangers/lost-limits';
import { followUnreadPositions, type SeenPosition } from '../../../trading/dangers/unread-positions';
import { tellWaitingLimit } from '../../../trading/dangers/waiting-limit';
import type { RiskBroker, WatchedAccount } from '../../../trading/risk/types';
import { openPositions } from '../../lane/account-holding';
import { lastSight } from '../../lane/held-elsewhere';
import { liquidateRisk, type RiskClosing } from '../orders/liquidation';
import { riskSnapshot } from '../orders/read-until';
import { isListed } from '../snapshot';
import { ibkrEvery } from '../times';
import type { IbkrCore } from '../types';
import { holdingsOf, isFuture } from './holdings';
import { isClosedNow } from './market-hours';
import { ibkrRiskPositionKey, judgedMetrics } from './metrics';
import { awayText } from './readiness';

/** What the limits of the IBKR accounts need of the panel. */
export interface LimitServices {
  /** The chart's account and the linked ones; none during a replay. */
  watched(): readonly string[];
  watch(account: WatchedAccount): void;
  /** Asks every watched account whether a limit is reached. */
  check(): void;
}

/** Puts the IBKR accounts under their risk limits. */
export function createIbkrLimits(core: IbkrCore, { watched, watch, check }: LimitServices) {
  const { accounts, services } = core;
  const retryAt = new Map<string, number>();
  const metrics = (id: string) => judgedMetrics(core, id);
  const held = (id: string) => holdingsOf(accounts.snapshot(), id);
  const futures = (id: string) => held(id).positions.filter(isFuture);
  const isActive = (id: string) => hasLimits(services.profiles.live(ibkrKey(id), metrics(id)));
  const followLost = createLostLimits(core.dangers);
  const isReached = (id: string) => accounts.summary().connected && isListed(accounts.snapshot(), id);
  const followUnread = followUnreadPositions(core.dangers, key => {
    const id = ibkrAccountId(key);
    return accounts.snapshot() !== undefined && (!isReached(id) || accounts.isUnread(id));
  });

  function seenPositions(id: string): readonly SeenPosition[] {
    return futures(id).map(({ conId, symbol, quantity }) => ({
      account: ibkrKey(id),
      contract: conId,
      about: `IBKR · ${id} · ${symbol}`,
      quantity,
      reason: accounts.summary().connected && !isReached(id) ? awayText : 'Relais IBKR ou TWS hors ligne.',
    }));
  }

  /** The reached limit whose positions can't be sold before the market opens. */
  function waitingRule(id: string) {
    if (!core.hours.isClosed() || !watched().includes(id)) return undefined;
    const rule = services.profiles.live(ibkrKey(id), metrics(id)).liquidation;
    const positions = futures(id).filter(
      row => rule?.key !== 'trade' || ibkrRiskPositionKey(row) === rule.positionKey,
    );
    return positions.length && positions.every(row => isClosedNow(core, row)) ? rule : undefined;
  }

  function watchedAccount(id: string): WatchedAccount {
    const key = ibkrKey(id);
    const closing: RiskClosing = new Map();
    const reading = () => (watched().includes(id) && accounts.summary().connected ? metrics(id) : undefined);
    function ruleNow() {
      const now = reading();
      return now && services.profiles.live(key, now).liquidation;
    }
    return {
      id: key,
      metrics: () => (waitingRule(id) ? undefined : reading()),
      exposed: () => futures(id).length > 0 || held(id).orders.some(isFuture),
      busy: () => !accounts.canTrade(id) || core.lanes.exiting(key) || steadyNow() < retryAt.get(id)!,
      async exit(rule) {
        retryAt.set(id, steadyNow() + ibkrEvery.liquidation);
        const result = await liquidateRisk(core, id, rule, ruleNow, closing);
        if (result) services.report(id, result);
        return result?.outcome === 'accepted';
      },
    };
  }

  const guardedAccount = (id: string): GuardedAccount => ({
    account: ibkrKey(id),
    text: `IBKR · ${id} · ${unwatchedText(futures(id).length > 0, 'Vérifie le relais et TWS.')}`,
    // With neither left, the trader has stopped the relay, and was asked about this.
    isWanted: () => watched().includes(id) && Boolean(accounts.snapshot() ?? accounts.status().code),
    isReached: () => accounts.canTrade(id),
    lastRead: accounts.lastRead,
    isGuarded() {
      const isStale = core.sentOrders.isSince(ibkrKey(id), accounts.lastShown(id));
      const mayHold = isStale || futures(id).length > 0 || held(id).orders.some(isFuture);
      return mayHold && isActive(id);
    },
  });

  const riskBroker: RiskBroker = {
    kind: 'ibkr',
    chartAccount() {
      const id = services.chartAccount();
      return id && ibkrKey(id);
    },
    name: ibkrAccountId,
    balance: key => metrics(ibkrAccountId(key)).accountBalance,
    async loadBalance(key, grouped) {
      if (grouped) await riskSnapshot(core, ibkrAccountId(key)).catch(() => undefined);
      return riskBroker.balance(key);
    },
    // A pause never waits for the relay: it holds back new entries, also while TWS is offline.
    async verifyPause() {},
    saved(key) {
      retryAt.delete(ibkrAccountId(key));
      check();
    },
  };

  const registered = new Set<string>();
  return {
    riskBroker,
    /** What an account holds, as its last read has it. */
    holding(key: AccountKey): AccountHolding | undefined {
      const id = ibkrAccountId(key);
      if (!accounts.summary().connected || !accounts.summary().accounts.includes(id)) return undefined;
      const { orders } = held(id);
      return {
        name: `IBKR · ${id}`,
        positions: openPositions(futures(id), orders),
        hasOrders: orders.some(isFuture),
        isLimited: isActive(id),
        readAt: accounts.lastRead(),
      };
    },
    /** Has the limits of every account enforced that is watched now. */
    sync(): void {
      followUnread(watched().flatMap(seenPositions));
      for (const id of watched().filter(id => !registered.has(id))) {
        registered.add(id);
        watch(watchedAccount(id));
      }
      for (const id of watched())
        tellWaitingLimit(core.dangers, ibkrKey(id), `IBKR · ${id}`, () => waitingRule(id));
      followLost(watched().map(guardedAccount));
    },
    /** The open positions that would go out of sight, and the accounts whose limits would no longer act. */
    unwatchedBy(departure: Departure, kept: readonly AccountKey[]): string[] {
      const unseen = departure === 'relay' ? accounts.summary().accounts : [];
      return [
        ...unseen.flatMap(id => futures(id).map(row => lastSight(`IBKR · ${id}`, row))),
        ...leftAtRelay(departure, watched().map(ibkrKey), kept).flatMap(key => {
          const id = ibkrAccountId(key);
          return endOfLimits(departure, {
            name: `IBKR · ${id}`,
            risk: services.profiles.live(key, metrics(id)),
            isOpen: futures(id).length > 0,
            mayOpen:
              held(id).orders.some(order => isFuture(order) && order.status !== 'PendingCancel') ||
              core.sentOrders.hasEntered(key, accounts.lastShown(id)),
          });
        }),
      ];
    },
  };
}
