import { ibkrAccountId } from '../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../trading/action-result';
import type { EntryTiers, IbkrBroker, RelayEntry, RelayScope } from '../venue/types';
import { addProtected } from './orders/add-protected';
import { cancelFromBook } from './orders/cancel';
import { closeFromProtectiveDrag } from './orders/drag-close';
import { manageGroup, prepareGroup } from './orders/group';
import { manageIbkrAccount } from './orders/manage';
import { placeIbkrOrder, provesExit, sendMarketExit } from './orders/market-exit';
import { changePositionProtection, moveChartOrder, setPositionBrackets } from './orders/protect';
import { relayFuture, relayStock } from './snapshot';
import type { DirectOrder, IbkrCore, Instrument, PlainOrder } from './types';

/** What the broker shows of itself. */
export interface IbkrViews {
  openTicket(account?: string, order?: PlainOrder, symbol?: string): void;
  openRelayUpdate(account: string): void;
  marginCallPrice(): number | undefined;
  /** Keeps the last result in the dialog of the accounts. */
  say(text: string): void;
}

/** The scope of an IBKR account carries the relay's own contract. */
const targetOf = ({ id, contract }: RelayScope) => ({ account: id, instrument: contract as Instrument });

function withTiers(entry: RelayEntry, { brackets, readReference }: EntryTiers): DirectOrder {
  const isSingle = entry.quantity === 1 && entry.type !== 'STP';
  const exits = isSingle
    ? { stop: brackets[0]?.stop, target: brackets[0]?.target }
    : { entryBrackets: brackets };
  return { ...entry, ...exits, bracket: true, entryBracket: true, readReference };
}

/** IBKR as the chart, the ladder and the groups trade it. */
export function ibkrBroker(core: IbkrCore, views: IbkrViews): IbkrBroker {
  const { accounts } = core;
  async function noted(operation: Promise<ActionResult>): Promise<ActionResult> {
    const result = await operation;
    views.say(result.outcome === 'accepted' ? result.text : '');
    return result;
  }
  return {
    snapshot: accounts.snapshot,
    isConnected: () => accounts.summary().connected,
    canTrade: accounts.canTrade,
    tradeMessage: accounts.tradeMessage,
    chartFuture: symbol => relayFuture(accounts.snapshot(), symbol),
    chartStock: symbol => relayStock(accounts.snapshot(), symbol),
    openRelayUpdate: views.openRelayUpdate,
    marginCallPrice: views.marginCallPrice,
    openTicket: (key, symbol, entry) => views.openTicket(key && ibkrAccountId(key), entry, symbol),
    place(scope, entry, active, tiers) {
      const { account, instrument } = targetOf(scope);
      const order = tiers ? withTiers(entry, tiers) : entry;
      return noted(placeIbkrOrder(core, account, instrument, order, active, tiers && 'open'));
    },
    move: (scope, order, price, active, reference) =>
      moveChartOrder(core, targetOf(scope), order, price, active, reference),
    cancel: (scope, { id, conId }, active) =>
      cancelFromBook(core, scope.id, { id: Number(id), conId: Number(conId) }, active),
    protect: ({ scope, quantity, average }, levels, active, reference) =>
      changePositionProtection(
        core,
        { ...targetOf(scope), quantity, entryPrice: average },
        levels,
        active,
        reference,
      ),
    setPositionBrackets: ({ scope, quantity, average }, brackets, active, reference) =>
      setPositionBrackets(
        core,
        { ...targetOf(scope), quantity, entryPrice: average },
        brackets,
        active,
        reference,
      ),
    manage: (action, scope, active, progress) =>
      noted(manageIbkrAccount(core, action, { ...targetOf(scope), progress }, active)),
    closeFromDrag: (scope, { quantity, entryPrice }, order, active, crossed) =>
      noted(
        closeFromProtectiveDrag(core, { ...targetOf(scope), quantity, entryPrice }, order, active, crossed),
      ),
    addProtected: (scope, plan, active) =>
      noted(addProtected(core, scope.id, targetOf(scope).instrument, plan, active)),
    async exit(scope, order) {
      const { account, instrument } = targetOf(scope);
      const isExit = await provesExit(core, account, instrument, order);
      return isExit ? () => noted(sendMarketExit(core, account, instrument, order, () => true)) : undefined;
    },
    async prepareGroup(lines, entry, market, active, time) {
      const future = relayFuture(accounts.snapshot(), market.contract?.name ?? '');
      return future
        ? prepareGroup(core, lines, future, entry, active, time)
        : refused('Échéance IBKR indisponible.');
    },
    manageGroup: task => manageGroup(core, task),
  };
}
