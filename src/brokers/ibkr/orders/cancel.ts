import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused, unknown, unsent } from '../../../trading/action-result';
import { steadyNow } from '../../lane/steady-clock';
import { Halt, type Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { holdingIn } from '../account/holdings';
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

/** A stop works for the position of one contract, also while TWS has yet to cancel it. */
export function hasStop({ position, orders }: ReturnType<typeof holdingIn>): boolean {
  const exit = (position?.quantity ?? 0) > 0 ? 'SELL' : 'BUY';
  return orders.some(({ type, side }) => type !== 'LMT' && type !== 'MKT' && side === exit);
}

/** How long a close may take to follow the last cancel. */
const bareLimit = 1500;

/**
 * To be called before the cancels that lead to a close: should the close fail, a line stays until the position is
 * closed or has a stop again. Gives what to call once the close has left.
 */
export function watchLostStop(
  { accounts, dangers }: IbkrCore,
  account: string,
  { conId, symbol }: Pick<Instrument, 'conId' | 'symbol'>,
): () => void {
  const held = () => holdingIn(accounts.snapshot(), account, conId);
  const side = Math.sign(held().position?.quantity ?? 0);
  if (!side || !hasStop(held())) return () => {};
  const isOpen = () => Math.sign(held().position?.quantity ?? 0) === side;
  let bareSince: number | undefined;
  const watch = () =>
    dangers.watch({
      account: ibkrKey(account),
      name: `bare ${conId}`,
      text: `IBKR · ${account} · ${symbol} · Position SANS STOP : ses stops sont annulés et sa fermeture n’est pas confirmée. Ferme-la ou protège-la.`,
      // Between the last cancel and the close a position is bare by design.
      stands() {
        bareSince = isOpen() && !hasStop(held()) ? (bareSince ?? steadyNow()) : undefined;
        return bareSince !== undefined && steadyNow() - bareSince >= bareLimit;
      },
      whileBusy: true,
      looms: isOpen,
      isComing: () => isOpen() && held().orders.some(({ status }) => status === 'PendingCancel'),
    });
  watch();
  return watch;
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
  { conId, symbol }: Instrument,
  { orderId, beforeClose }: Cancellation = {},
): Promise<void> {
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
