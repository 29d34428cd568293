import { type ActionResult, accepted, refused, unknown, unsent } from '../../../trading/action-result';
import { Halt, type Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { requireMarket } from '../account/market-hours';
import { runChange } from '../core';
import type { RelayOrder } from '../snapshot';
import type { IbkrCore, Instrument } from '../types';
import { contextChanged } from './body';
import { post, postCancel } from './post';
import { delays, readUntil } from './read-until';

const isIbkrBracketParent = ({ owned, protectedLimit, entryBracket }: RelayOrder) =>
  owned === true && (protectedLimit === true || entryBracket === true);

const ibkrBracketParentId = (order: RelayOrder) => order.entryBracketParentId ?? order.protectedLimitParentId;

/** The parents of brackets first, then the other orders; the children of these parents go with them. */
export function ibkrCancellationOrder(orders: readonly RelayOrder[]): RelayOrder[] {
  const parents = orders.filter(isIbkrBracketParent);
  const hasParent = (order: RelayOrder) =>
    parents.some(
      ({ id, account, conId }) =>
        id === ibkrBracketParentId(order) && account === order.account && conId === order.conId,
    );
  return [...parents, ...orders.filter(order => !isIbkrBracketParent(order) && !hasParent(order))];
}

/** Which orders of a contract are cancelled, and what for. */
export interface Cancellation {
  /** Only this order, with the exits that hang on it. */
  orderId?: number;
  /** A close follows. It is called before the first cancel leaves. */
  beforeClose?(): void;
}

/** Cancels the relay's orders of a contract on the snapshot just read, and fails unless TWS confirms it. */
export async function cancelContractOrders(
  core: IbkrCore,
  turn: Turn,
  account: string,
  instrument: Instrument,
  { orderId, beforeClose }: Cancellation = {},
): Promise<void> {
  const { conId, symbol } = instrument;
  const working = () => holdingIn(core.accounts.snapshot(), account, conId).orders;
  const isChosen = ({ id }: RelayOrder) => orderId === undefined || id === orderId;
  const parents = working().filter(order => isIbkrBracketParent(order) && isChosen(order));
  const isChild = (order: RelayOrder) => parents.some(({ id }) => id === ibkrBracketParentId(order));
  const due = () => working().filter(order => isChosen(order) || isChild(order));
  const handled = new Set<number>();

  function requireContext(orders: RelayOrder[] = []): void {
    if (orders.some(({ owned }) => !owned))
      throw new Error('Annule l’ordre ouvert dans TWS avant de continuer.');
    if (!turn.active() || !core.accounts.canTrade(account)) throw new Error(contextChanged);
  }

  async function cancel(orders: RelayOrder[]): Promise<void> {
    for (const order of orders.filter(({ id }) => !handled.has(id))) {
      requireContext([order]);
      // The market may have closed since the first cancel.
      if (beforeClose) requireMarket(core, instrument);
      handled.add(order.id);
      // The exit of a pair may have gone with the other one: only the next read tells what is left.
      if (order.status !== 'PendingCancel') await postCancel(core, account, order.id).catch(keep);
    }
  }
  let failure: unknown;
  function keep(error: unknown): void {
    failure ??= error;
  }

  requireContext(due());
  if (!due().length) return;
  beforeClose?.();
  await cancel(ibkrCancellationOrder(due()));
  const waits = beforeClose ? delays.close : delays.cancel;
  const isDone = await readUntil(core, { account, symbol }, waits, async (_, isLast) => {
    requireContext();
    if (!due().length) return true;
    // A parent that filled first has woken its exits.
    if (!isLast && orderId === undefined) await cancel(ibkrCancellationOrder(due()).filter(isChild));
    return undefined;
  });
  if (isDone) return;
  const pending = 'Annulation en attente dans TWS.';
  throw new Halt(
    failure instanceof Error
      ? refused(failure.message, { technical: true })
      : { ...unknown(pending), disarm: false },
  );
}

/** Asks for the cancellation of one order. */
export function cancelFromBook(
  core: IbkrCore,
  account: string,
  { id, conId }: Pick<RelayOrder, 'id' | 'conId'>,
  active: Active,
): Promise<ActionResult> {
  return runChange(core, account, active, async turn => {
    const { orders } = holdingIn(await core.accounts.syncSnapshot(account), account, conId);
    const order = orders.find(row => row.id === id);
    if (
      !order?.owned ||
      order.status === 'PendingCancel' ||
      !turn.active() ||
      !core.accounts.canTrade(account)
    )
      return unsent('Cet ordre IBKR a changé ou ne peut pas être annulé depuis le relais.');
    await post(core, { account, action: 'cancel', id }, 'Annulation à vérifier dans TWS.', () => true);
    return accepted(`Annulation demandée pour #${id}`);
  });
}
