import { ibkrAccountId } from '../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../trading/action-result';
import type {
  Active,
  PricedBracket,
  ProtectedAddPlan,
  ProtectionContext,
  Quote,
  RelayOperations,
  RelayScope,
} from '../venue/types';
import { addProtected } from './orders/add-protected';
import { cancelFromBook } from './orders/cancel';
import { closeFromProtectiveDrag } from './orders/drag-close';
import { manageGroup, prepareGroup } from './orders/group';
import { manageIbkrAccount } from './orders/manage';
import { placeIbkrOrder, provesExit, sendMarketExit } from './orders/market-exit';
import {
  changePositionProtection,
  moveChartOrder,
  type SeenPosition,
  setPositionBrackets,
} from './orders/protect';
import { relayFuture, relayStock } from './snapshot';
import type { IbkrCore, Instrument, PlainOrder, Target } from './types';

/** What the broker shows of itself. */
export interface IbkrViews {
  openTicket(account?: string, order?: PlainOrder, symbol?: string): void;
  openRelayUpdate(account: string): void;
  /** Where the chart's account would be called for margin in the shown contract. */
  marginCallPrice(): number | undefined;
  /** Keeps the last result in the dialog of the accounts. */
  say(text: string): void;
}

/** The scope of an IBKR account carries the relay's own contract. */
export const targetOf = ({ id, contract }: RelayScope): Target => ({
  account: id,
  instrument: contract as Instrument,
});

const seenPosition = ({ scope, quantity, average }: ProtectionContext): SeenPosition => ({
  ...targetOf(scope),
  quantity,
  entryPrice: average,
});

/** IBKR as the chart, the ladder and the groups trade it. */
export function ibkrBroker(core: IbkrCore, views: IbkrViews) {
  const { accounts } = core;
  async function noted(operation: Promise<ActionResult>): Promise<ActionResult> {
    const result = await operation;
    views.say(result.outcome === 'accepted' ? result.text : '');
    return result;
  }
  const operations: RelayOperations = {
    openTicket: (key, symbol, entry) => views.openTicket(key && ibkrAccountId(key), entry, symbol),
    place(scope, entry, active, tiers) {
      const exits = tiers && { entryBrackets: tiers.brackets, readReference: tiers.readReference };
      return noted(placeIbkrOrder(core, targetOf(scope), { ...entry, ...exits }, active));
    },
    move: (scope, order, price, active, reference) =>
      moveChartOrder(core, targetOf(scope), order, price, active, reference),
    cancel: (scope, { id, conId }, active) =>
      cancelFromBook(core, scope.id, { id: Number(id), conId: Number(conId) }, active),
    protect: (position, levels, active, reference) =>
      changePositionProtection(core, seenPosition(position), levels, active, reference),
    manage: (action, scope, active, progress) =>
      noted(manageIbkrAccount(core, action, { ...targetOf(scope), progress }, active)),
    closeFromDrag: (scope, { quantity, entryPrice }, order, active, crossed) =>
      noted(
        closeFromProtectiveDrag(core, { ...targetOf(scope), quantity, entryPrice }, order, active, crossed),
      ),
    async exit(scope, order) {
      const isExit = await provesExit(core, targetOf(scope), order);
      return isExit ? () => noted(sendMarketExit(core, targetOf(scope), order, () => true)) : undefined;
    },
    async prepareGroup(lines, entry, market, active, time) {
      const future = relayFuture(accounts.snapshot(), market.contract?.name ?? '');
      return future
        ? prepareGroup(core, lines, future, entry, active, time)
        : refused('Échéance IBKR indisponible.');
    },
    manageGroup: task => manageGroup(core, task),
  };
  return {
    ...operations,
    snapshot: accounts.snapshot,
    isConnected: () => accounts.summary().connected,
    canTrade: accounts.canTrade,
    tradeMessage: accounts.tradeMessage,
    chartFuture: (symbol: string) => relayFuture(accounts.snapshot(), symbol),
    chartStock: (symbol: string) => relayStock(accounts.snapshot(), symbol),
    openRelayUpdate: views.openRelayUpdate,
    marginCallPrice: views.marginCallPrice,
    addProtected: (scope: RelayScope, plan: ProtectedAddPlan, active: Active) =>
      noted(addProtected(core, targetOf(scope), plan, active)),
    setPositionBrackets: (
      position: ProtectionContext,
      brackets: PricedBracket[],
      active: Active,
      reference: () => Quote | undefined,
    ) => setPositionBrackets(core, seenPosition(position), brackets, active, reference),
  };
}

/** IBKR behind the venue. Its accounts and contexts are read off the snapshot. */
export type IbkrBroker = ReturnType<typeof ibkrBroker>;
