import { pause } from '../../../shell/abortable';
import type { StorageArea } from '../../../shell/host';
import { steady, steadyNow } from '../../../shell/steady-clock';
import { fieldsOf, isRecord } from '../../../shell/values/records';
import { type AccountKey, zirivezKey } from '../../accounts/account-key';
import {
  type ContractHolding,
  exitSideOf,
  type HeldOrder,
  type HeldPosition,
} from '../../dangers/contract-holding';
import { createDangers, type StayingWarning } from '../../dangers/dangers';
import { followEntryStops } from '../../dangers/entry-stop';
import { exitPatience } from '../../dangers/held-exits';
import { followReducedPositions } from '../../dangers/left-orders';
import { type AccountRead, createReopenings } from '../../dangers/reopened';
import { followUnreadPositions, type SeenPosition } from '../../dangers/unread-positions';
import { tellWaitingLimit } from '../../dangers/waiting-limit';
import type { RiskLiquidation } from '../../risk/types';
import type { ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../../types';
import { refreshInventory } from '../account/inventory';
import { lastKnown } from '../account/open-now';
import type { Core } from '../account/state';
import { mergeTrades } from '../account/stats';
import { contractsOpen, riskState } from '../checks/metrics';
import { marketClosed } from '../orders/market-hours';
import { type SentOrder, stoppedOrders } from '../orders/sent-orders';
import { accountName, exitSide, positionOn, remainingSize, sameLocalPosition, signedSize } from '../records';
import { listLag, readTime } from '../times';
import type { ZirivezInventory } from '../types';
import { entryFates } from './entry-fates';
import { leftOrderFilled } from './left-orders';
import { openContracts } from './lost-limits';

/** How often, and how many ms apart, VevozudU's word on an order that is gone is looked for. */
const [looks, lookEvery] = [10, 300];
/** After one that has failed, the next read of an account may take so many ms. */
const longestPause = 12_000;

const types: Record<number, HeldOrder['type']> = { 1: 'LMT', 2: 'MKT', 3: 'STP LMT', 4: 'STP', 5: 'TRAIL' };

const toOrder = (core: Core, order: ZirivezOrder): HeldOrder => ({
  id: order.id,
  conId: order.contractId,
  symbol: core.services.contractName(order.contractId),
  side: order.side === 0 ? 'BUY' : 'SELL',
  type: types[order.type] ?? 'STP',
  quantity: order.size,
  remaining: remainingSize(order),
});

const toPosition = (core: Core, position: ZirivezPosition): HeldPosition => ({
  conId: position.contractId,
  symbol: core.services.contractName(position.contractId),
  quantity: signedSize(position),
  entryPrice: position.averagePrice,
});

/**
 * Earlier versions have kept the open positions alone, and whether their exits rest for more: such a position counts as
 * one of which a part leaves now.
 */
function fromFitted(stored: unknown): unknown {
  const { positions } = fieldsOf(stored);
  if (!Array.isArray(positions)) return stored;
  const contracts = positions.filter(isRecord).map(({ contractId, type, size, isExceeded }) => {
    const contracts = Number(size) + (isExceeded ? 1 : 0);
    return [contractId, { conId: contractId, quantity: type === 1 ? contracts : -contracts, orders: [] }];
  });
  return Object.fromEntries(contracts);
}

/** VevozudU can't tell that the order, which a list no longer shows, ended without a fill. */
async function mayHaveFilled(core: Core, { id }: HeldOrder): Promise<boolean> {
  for (let look = 0; look < looks; look++) {
    const fills = core.connection ? mergeTrades(core.connection.ledger) : [];
    if (fills.some(({ orderId }) => orderId === id)) return true;
    if (core.ended.has(Number(id))) return false;
    await pause(lookEvery);
  }
  return true;
}

/** The contracts that executions on the other side have taken from a position since it was opened. */
function exitedFrom(executions: readonly ZirivezTrade[], position: ZirivezPosition): number {
  // Late lists still show a position that has left as a whole: no part of it remains beside its orders.
  if (!contractsOpen(position, executions, Date.now())) return 0;
  const opened = Date.parse(position.creationTimestamp ?? '');
  return executions
    .filter(
      ({ contractId, side, creationTimestamp = '' }) =>
        contractId === position.contractId &&
        side === exitSide(position) &&
        Date.parse(creationTimestamp) > opened,
    )
    .reduce((sum, { size }) => sum + size, 0);
}

/** The account is in sight, or not wanted there. `isListed` tells whether the session has it. */
function isInSight({ connection, known, services }: Core, isListed: boolean): boolean {
  if (!services.expected() || services.isSignedOut()) return true;
  // A replay or another market takes its place by the trader's choice.
  if (!connection) return isListed;
  return connection.view !== undefined && performance.now() - (known?.begunAt ?? 0) < longestPause;
}

/**
 * The last known positions of an account that the panel no longer shows, or has long not read, though the trader counts
 * on it. To be asked for every second.
 */
function unreadPositions(core: Core, isListed: boolean): SeenPosition[] {
  const now = performance.now();
  if (core.inSightAt === undefined || isInSight(core, isListed)) core.inSightAt = now;
  if (now - core.inSightAt < exitPatience) return [];
  const account = zirivezKey(core.accountId);
  return openContracts(core).map(contract => ({
    account,
    contract,
    about: core.guards.get(contract)?.label ?? `${core.label ?? account} · ${contract}`,
    quantity: signedSize(lastKnown(core, contract).position),
    reason: core.connection ? 'VevozudU ne répond pas.' : 'Session VevozudU interrompue.',
  }));
}

/** The limit that is reached while nothing can be sold. */
function waitingLimit(core: Core): RiskLiquidation | undefined {
  const { connection } = core;
  const isWaiting = connection?.view?.accountPositions.length && marketClosed(core);
  return isWaiting ? riskState(core, connection).liquidation : undefined;
}

/**
 * Gives the orders that positions leave behind, those that rest for more than is left of one, and the positions that
 * can't be read to what follows them for all brokers. What an order has opened is told by the line on its position.
 */
export function followAccountDangers(area: StorageArea, isListed: (accountId: number) => boolean) {
  const cores = new Map<AccountKey, Core>();
  const reads = new Map<AccountKey, AccountRead>();
  const isReadSince = (account: AccountKey, moment: number) => (reads.get(account)?.begun ?? 0) > moment;
  const heldIn = (account: AccountKey, contract: string) => ({
    position: reads.get(account)?.positions.find(({ conId }) => conId === contract),
    orders: reads.get(account)?.orders.filter(({ conId }) => conId === contract) ?? [],
  });

  /** The same, with the stop that this page watches: it protects as one at VevozudU does. */
  function guardedIn(account: AccountKey, contract: string): ContractHolding {
    const { position, orders } = heldIn(account, contract);
    const isWatched = cores.get(account)?.guards.get(contract)?.plan?.levels.SL1 !== undefined;
    if (!position || !isWatched) return { position, orders };
    const { conId, symbol, quantity } = position;
    const stop = { id: 'SL1', conId, symbol, type: 'STP', quantity: Math.abs(quantity) } as const;
    return { position, orders: [...orders, { ...stop, side: exitSideOf(quantity) }] };
  }

  function opened(account: AccountKey, contract: string): void {
    const core = cores.get(account)!;
    const guard = core.guards.get(contract);
    const position = positionOn(core.known?.read.accountPositions ?? [], contract);
    if (!guard || !position) return;
    const { cause, position: exposed } = guard.exposure ?? {};
    // The day's executions may have told it before, and the trader may have taken note.
    if (cause === 'leftover' && sameLocalPosition(exposed, position)) return;
    leftOrderFilled(guard, position);
    core.services.changed();
  }

  const dangers = createDangers(
    account => !isReadSince(account, steadyNow() - readTime),
    // Each new line rings by itself.
    () => {},
  );
  const followReduced = followReducedPositions(area, 'zirivezReducedPositions', dangers, {
    held: heldIn,
    isReadSince,
    opened,
  });
  const entryStops = followEntryStops(area, 'zirivezEntryStops', dangers, {
    held: guardedIn,
    isReadSince,
    read: async account => refreshInventory(cores.get(account)!),
    fates: async entry => entryFates(cores.get(entry.account)!, entry),
  });
  const followed = new WeakSet<SentOrder>();
  function followStops(core: Core, account: AccountKey): void {
    for (const { sent, id } of stoppedOrders(core)) {
      if (followed.has(sent)) continue;
      followed.add(sent);
      const { contractId: contract, side } = sent.body;
      const at = steady(sent.leftAt);
      entryStops.taken({ account, contract, about: sent.label, side: side === 0 ? 1 : -1, id, at });
    }
  }
  // Only those positions come here that can't be read.
  const followUnread = followUnreadPositions(dangers, () => true);
  const reopenings = createReopenings(dangers, followReduced, area, 'zirivezFittedPositions', fromFitted);

  return {
    /** Takes a read of an account that began at `begun` of the steady clock. */
    observe(core: Core, { accountPositions, accountOrders }: ZirivezInventory, begun: number): void {
      const account = zirivezKey(core.accountId);
      if (isReadSince(account, begun - 1)) return;
      const read = {
        begun,
        positions: accountPositions.filter(({ size }) => size).map(position => toPosition(core, position)),
        orders: accountOrders.map(order => toOrder(core, order)),
      };
      cores.set(account, core);
      reads.set(account, read);
      const { ledger } = core.connection ?? {};
      const executions = ledger?.base && mergeTrades(ledger);
      const followed = {
        account,
        about: core.connection ? accountName(core.connection.scope.account) : account,
        read: () => reads.get(account),
        // The executions of the day tell how each order has ended.
        knows: () => true,
        // The lists may be later than what has left.
        entered: (contract: string, side: number, moment: number) =>
          core.services.sentOrders.entered(account, contract, side, moment - listLag),
        exited(contract: string) {
          const position = positionOn(accountPositions, contract);
          // Nothing has left what isn't there: that is known before the executions are.
          return position ? executions && exitedFrom(executions, position) : 0;
        },
        mayHaveFilled: (order: HeldOrder) => mayHaveFilled(core, order),
        opened: (contract: string) => opened(account, contract),
      };
      reopenings.take(followed, read);
      followStops(core, account);
    },
    /** To be called every second. */
    follow(): void {
      followUnread([...cores.values()].flatMap(core => unreadPositions(core, isListed(core.accountId))));
      for (const [account, core] of cores)
        tellWaitingLimit(dangers, account, core.label ?? account, () => waitingLimit(core));
      dangers.follow();
    },
    /** The accounts that must be read, whatever the chart shows. */
    accounts: (): number[] => [...new Set([...reopenings.unsettled(), ...dangers.accounts()])].map(Number),
    warnings: (accountId: number): StayingWarning[] =>
      dangers
        .warnings()
        .filter(warning => warning.accountId === zirivezKey(accountId))
        .map(warning => ({ ...warning, key: `${warning.key}:${accountId}`, accountId })),
  };
}

/** What follows the orders of all accounts at VevozudU. */
export type AccountDangers = ReturnType<typeof followAccountDangers>;
