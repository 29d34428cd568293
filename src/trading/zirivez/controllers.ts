import { guard } from '../../shell/guard';
import type { StorageArea } from '../../shell/host';
import type { WatchedAccount } from '../risk/types';
import { createSentOrders } from '../sent-orders';
import type { ZirivezAccount } from '../types';
import type { ControllerServices } from './account/state';
import { createAccountSearch } from './account/stats';
import { setupZirivezTrading, type ZirivezController } from './controller';
import { createLastClicks } from './orders/last-clicks';
import { createOwnOrders } from './orders/own-orders';
import { followAccountDangers } from './protection/account-dangers';
import type { AccountRole, ZirivezScope } from './types';

/** The session and the live market, as far as a scope holds them. */
export type TradingMarket = Omit<ZirivezScope, 'account' | 'role'>;

/** What the controllers of a page work with. */
export interface ControllersNeeds {
  /** Nothing while no order may be sent on the shown contract. */
  market(): TradingMarket | undefined;
  /** The trader is signed in, whatever the chart shows. */
  hasSession(): boolean;
  accounts(): readonly ZirivezAccount[];
  chartAccount(): number | undefined;
  /** The accounts of the armed group. */
  linkedAccounts(): readonly number[];
  /** Accounts that are followed though nothing is sent on them. */
  followedAccounts?(): readonly number[];
  watch(account: WatchedAccount): void;
  /** Shared with the other windows. */
  storage: StorageArea;
  services(
    accountId: number,
  ): Omit<
    ControllerServices,
    'isSignedOut' | 'context' | 'searchAccounts' | 'sentOrders' | 'lastClicks' | 'ownOrders'
  >;
}

/** One controller for each account, from which the chart and the groups both take. */
export function createControllers(needs: ControllersNeeds) {
  const controllers = new Map<number, ZirivezController>();
  const shared = {
    isSignedOut: () => isSignedOut,
    searchAccounts: createAccountSearch(),
    sentOrders: createSentOrders(needs.storage, 'zirivezSentOrders'),
    lastClicks: createLastClicks(needs.storage, 'zirivezLastClicks'),
    ownOrders: createOwnOrders(needs.storage, 'zirivezOwnOrders'),
  };
  const listed = (id: number) => needs.accounts().find(account => account.id === id);
  const dangers = followAccountDangers(needs.storage, id => listed(id) !== undefined);
  /** The trader has ended the session himself: until the next he counts on no watch. */
  let isSignedOut = false;
  const followed = () => [...(needs.followedAccounts?.() ?? []), ...dangers.accounts()];

  function roleOf(id: number): AccountRole | undefined {
    if (needs.chartAccount() === id) return 'chart';
    if (needs.linkedAccounts().includes(id)) return 'linked';
    if (controllers.get(id)?.guards()) return 'guarded';
    return followed().includes(id) ? 'read' : undefined;
  }

  function zirivezContext(id: number): ZirivezScope | undefined {
    const role = roleOf(id);
    const account = role && listed(id);
    const market = account && needs.market();
    return market && role && { ...market, account, role };
  }

  function controller(id: number): ZirivezController {
    let found = controllers.get(id);
    if (!found) {
      const services = { ...needs.services(id), ...shared, context: () => zirivezContext(id) };
      found = setupZirivezTrading(id, services, dangers);
      controllers.set(id, found);
      needs.watch(found.limits);
    }
    // Whoever takes a controller never sees a scope that has passed.
    found.sync();
    return found;
  }

  function each(name: string, run: (controller: ZirivezController) => unknown): void {
    for (const one of controllers.values()) guard(name, () => run(one));
  }

  function chart(): ZirivezController | undefined {
    const id = needs.chartAccount();
    return id === undefined ? undefined : controller(id);
  }

  function sync(): void {
    if (needs.hasSession()) isSignedOut = false;
    chart();
    for (const id of [...needs.linkedAccounts(), ...followed()]) controller(id);
    each('account scope', one => one.sync());
  }

  return {
    controller,
    chart,
    sync,
    all: (): ZirivezController[] => [...controllers.values()],
    /** The trader signs out, and was told what stays open. */
    signedOut(): void {
      isSignedOut = true;
    },
    /** To be called every second. */
    tick(): void {
      sync();
      dangers.follow();
      each('account guards', one => one.tick());
    },
    /** To be called every three seconds. */
    refresh: (): void => each('account refresh', one => one.refresh()),
    /** One live print of a contract. */
    observe(price: number, time: number, contractId: string): void {
      each('local levels', one => {
        if (one.hasLocalTargets()) one.sync();
        one.observeLocalTarget(price, time, contractId);
      });
    },
  };
}
