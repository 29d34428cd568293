import { counted } from '../../../shell/french';
import { type ActionResult, accepted, refused, unknown, unsent } from '../../../trading/action-result';
import { stoppedContracts } from '../../../trading/dangers/contract-holding';
import { whileClosed } from '../../../trading/market-hours';
import { Halt, type Turn } from '../../lane/turn';
import { isBracketParent, parentIdOf } from '../../venue/order-rules';
import type { Active } from '../../venue/types';
import { heldBy, holdingIn } from '../account/holdings';
import { isClosedNow, isTooLateToCancel } from '../account/market-hours';
import { runChange } from '../core';
import type { RelayOrder } from '../snapshot';
import type { IbkrCore, Target } from '../types';
import { contextChanged } from './body';
import { post, postCancel } from './post';
import { delays, readUntil } from './read-until';

/** The parents of brackets first, then the other orders; the children of these parents go with them. */
export function ibkrCancellationOrder(orders: readonly RelayOrder[]): RelayOrder[] {
  const parents = orders.filter(isBracketParent);
  const hasParent = (order: RelayOrder) =>
    parents.some(
      ({ id, account, conId }) =>
        id === parentIdOf(order) && account === order.account && conId === order.conId,
    );
  return [...parents, ...orders.filter(order => !isBracketParent(order) && !hasParent(order))];
}

/** Why an order that was placed in TWS stands in the way of whatever cancels the others. */
export const foreignOrder = 'Annule l’ordre ouvert dans TWS avant de continuer.';

/** Which orders of a contract are cancelled, and what for. */
export interface Cancellation {
  /** Only this order, with the exits that hang on it. */
  orderId?: number;
  /** A close follows. It is called before the first cancel leaves. */
  beforeClose?(): void;
  /** The position has gone ahead of them: what was placed in TWS keeps none of the others. */
  afterClose?: boolean;
}

/** What a read shows of a position's stops, once the market has closed behind the first cancels. */
async function closedMeanwhile(core: IbkrCore, target: Target): Promise<ActionResult> {
  const isRead = await core.accounts.syncSnapshot(target.account, target.instrument.symbol).then(
    () => true,
    () => false,
  );
  const { position, orders } = heldBy(core, target);
  const size = Math.abs(position?.quantity ?? 0);
  const kept = stoppedContracts({
    position,
    orders: orders.filter(({ status }) => status !== 'PendingCancel'),
  });
  const stops = kept
    ? `un stop couvre encore ${counted(kept, 'contrat')} sur ${size}`
    : 'elle n’a plus de stop';
  return refused(
    `Marché fermé pendant l’annulation des ordres : la position reste ouverte, ${isRead ? stops : 'et ses stops n’ont pas pu être lus'}. Ferme-la à la réouverture.`,
    { technical: true },
  );
}

/** Cancels the relay's orders of a contract on the snapshot just read, and fails unless TWS confirms it. */
export async function cancelContractOrders(
  core: IbkrCore,
  turn: Turn,
  target: Target,
  { orderId, beforeClose, afterClose }: Cancellation = {},
): Promise<void> {
  const { account, instrument } = target;
  const working = () => heldBy(core, target).orders;
  const isChosen = ({ id, owned }: RelayOrder) =>
    afterClose ? owned === true : orderId === undefined || id === orderId;
  const parents = working().filter(order => isBracketParent(order) && isChosen(order));
  const isChild = (order: RelayOrder) => parents.some(({ id }) => id === parentIdOf(order));
  const due = () => working().filter(order => isChosen(order) || isChild(order));
  /** Without a position there is no stop to lose. */
  const guarded = beforeClose && heldBy(core, target).position;
  const handled = new Set<number>();

  function requireContext(orders: RelayOrder[] = []): void {
    if (orders.some(({ owned }) => !owned)) throw new Error(foreignOrder);
    if (!turn.active() || !core.accounts.canTrade(account)) throw new Error(contextChanged);
  }

  async function cancel(orders: RelayOrder[]): Promise<void> {
    for (const order of orders.filter(({ id }) => !handled.has(id))) {
      requireContext([order]);
      // The market may have closed since the first cancel.
      if (guarded && isClosedNow(core, instrument)) throw new Halt(await closedMeanwhile(core, target));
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
  if (guarded && isTooLateToCancel(core, instrument)) throw new Halt(whileClosed);
  beforeClose?.();
  await cancel(ibkrCancellationOrder(due()));
  const waits = beforeClose ? delays.close : delays.cancel;
  const isDone = await readUntil(core, { account, symbol: instrument.symbol }, waits, async (_, isLast) => {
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
