import { ibkrDatedMicroRoot } from '../../../feeds/relays/ibkr-contracts';
import { ibkrKey } from '../../../trading/accounts/account-key';
import type { BarAction } from '../../../trading/accounts/types';
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { tellHeldReversal } from '../../../trading/dangers/held-exits';
import { biasChanged } from '../../../trading/risk/orders/order-block';
import { heldElsewhere } from '../../lane/held-elsewhere';
import type { Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { heldBy, holdingsOf, isFuture } from '../account/holdings';
import { mayBeClosed, requireMarket } from '../account/market-hours';
import { runEntry, runReduction } from '../core';
import type { IbkrCore, PlainOrder, Target } from '../types';
import { closingOrder, directly, orderBody, selectionChanged } from './body';
import { cancelContractOrders } from './cancel';
import { checkIbkrOrder, type Decision } from './check';
import { closeFirst } from './close-first';
import { microOrdersOnly, transmit } from './direct';
import { post } from './post';
import { riskSnapshot } from './read-until';
import { exitUnread, readForExit, runClose, wantedExit, watchLostStop } from './run-close';

/** The position and orders of one account in one contract. */
export interface Managed extends Target {
  /** The IBKR accounts of the group for which it is done. */
  group?: readonly string[];
  /** Only this order is cancelled. */
  orderId?: number;
  /** Says what is under way. */
  progress?(text: string): void;
}

const alreadyFlat = 'Position IBKR à plat.';

/** What the account holds, in words, when an operation has found nothing in its contract. */
const openElsewhere = ({ accounts }: IbkrCore, { account, instrument: { conId, symbol } }: Managed) =>
  heldElsewhere(
    symbol,
    holdingsOf(accounts.snapshot(), account).positions.filter(row => isFuture(row) && row.conId !== conId),
  );

/** Cancels the contract's orders ahead of a close. `begins` is called before the first cancel leaves. */
const clearTheWay = (core: IbkrCore, turn: Turn, managed: Managed, begins?: () => void) =>
  cancelContractOrders(core, turn, managed, {
    beforeClose() {
      begins?.();
      managed.progress?.('IBKR · Annulation des ordres ouverts du contrat…');
      watchLostStop(core, managed);
    },
  });

async function flatten(
  core: IbkrCore,
  turn: Turn,
  managed: Managed,
  left?: () => void,
): Promise<ActionResult> {
  const { instrument, group, progress } = managed;
  const { symbol } = instrument;
  const clicked = performance.now();
  async function send(order: PlainOrder, decision: Decision): Promise<ActionResult> {
    progress?.('IBKR · Transmission de la fermeture au marché…');
    const request = { ...orderBody(managed, order), ...directly('close'), ...decision };
    left?.();
    if (!group) return transmit(core, request, { symbol, clicked });
    const { id } = await post(core, request, 'Fermeture à vérifier dans TWS.');
    return accepted(`Fermeture transmise à TWS · #${id}.`, { orderId: id });
  }
  const { position: open, orders } = heldBy(core, managed);
  // The market may have closed during the read.
  if (open) requireMarket(core, instrument);
  if (open && orders.length && mayBeClosed(core, instrument)) {
    const result = await closeFirst(core, turn, managed, send);
    if (result) return result;
  }
  await clearTheWay(core, turn, managed);
  if (!turn.active())
    return unsent(group ? 'La position ou la sélection a changé avant la fermeture.' : selectionChanged);
  const position = heldBy(core, managed).position;
  if (!position) {
    const elsewhere = openElsewhere(core, managed);
    if (elsewhere) return unsent(elsewhere);
    return accepted(group ? 'Position à plat et aucun ordre ouvert.' : alreadyFlat);
  }
  const order = closingOrder(position);
  const body = orderBody(managed, order);
  return send(order, checkIbkrOrder(core, turn, body, { context: symbol, intent: 'close', group }));
}

/** The stops go only once the new position is allowed, and the order leaves only if nothing filled meanwhile. */
async function reverse(core: IbkrCore, managed: Managed, active: Active): Promise<ActionResult> {
  const { account, instrument, group } = managed;
  const { symbol } = instrument;
  if (group && ibkrDatedMicroRoot(symbol)) return refused(microOrdersOnly);
  const clicked = performance.now();
  let quantity: number | undefined;
  const send = (left: () => void, begins: () => void) =>
    runEntry(core, account, active, async turn => {
      await core.services.profiles.load(ibkrKey(account));
      await riskSnapshot(core, account);
      if (!turn.active()) return unsent(selectionChanged);
      quantity ??= heldBy(core, managed).position?.quantity;
      if (!quantity) return unsent(openElsewhere(core, managed) ?? alreadyFlat);
      const body = orderBody(managed, closingOrder({ quantity }, 2));
      function check(cancelsFirst: boolean) {
        if (heldBy(core, managed).position?.quantity !== quantity) throw new Error(biasChanged);
        return checkIbkrOrder(core, turn, body, { context: symbol, intent: 'reverse', group, cancelsFirst });
      }
      check(true);
      requireMarket(core, instrument);
      await clearTheWay(core, turn, managed, begins);
      // No question may open now that the stops are gone.
      turn.approval.signature ??= '';
      const request = { ...body, ...directly('reverse'), ...check(false) };
      left();
      return transmit(core, request, { symbol, clicked });
    });
  const held = () => heldBy(core, managed).position?.quantity ?? 0;
  return tellHeldReversal(core.dangers, wantedExit(core, managed), held, send);
}

/** Closes a position with its orders cancelled first; while the account can't be read, only one without orders. */
function close(core: IbkrCore, managed: Managed, active: Active): Promise<ActionResult> {
  const { account, progress } = managed;
  const { accounts } = core;
  return runClose(core, managed, active, async (turn, left) => {
    progress?.('IBKR · Vérification de la position dans TWS…');
    if (!(await readForExit(core, managed)))
      return exitUnread(core, managed, closingOrder(heldBy(core, managed).position ?? { quantity: 0 }), left);
    if (!turn.active()) return unsent(selectionChanged);
    if (!accounts.canTrade(account))
      return refused(accounts.tradeMessage(account) || 'Compte IBKR indisponible.', { technical: true });
    return flatten(core, turn, managed, left);
  });
}

/** Cancels the orders of a contract, or one grouped order; closes its position too; or turns that round. */
export function manageIbkrAccount(
  core: IbkrCore,
  action: BarAction,
  managed: Managed,
  active: Active,
): Promise<ActionResult> {
  if (action === 'reverse') return reverse(core, managed, active);
  if (action === 'flat') return close(core, managed, active);
  const { account, instrument, group, orderId, progress } = managed;
  // A close goes ahead of it.
  return runReduction(core, account, active, async turn => {
    progress?.('IBKR · Vérification de la position dans TWS…');
    await core.accounts.syncSnapshot(account, instrument.symbol);
    if (group && !(turn.active() && core.accounts.canTrade(account)))
      return refused('Compte IBKR indisponible ou sélection modifiée.');
    await cancelContractOrders(core, turn, managed, { orderId });
    return accepted(group ? 'Annulations confirmées.' : 'Ordres IBKR du contrat annulés.');
  });
}
