/*
 * Closes a position at market when one of its protections was dragged across the price.
 * `dragCloseProtectionOrders` first proves that the contract's open orders are exactly the
 * protection of the whole position. `closeFromProtectiveDrag` then cancels them one at a time, and
 * after each read `awaitedOf` tells which are still pending or fails when something else happened.
 * The market close is sent only once none is pending, except when the market may be closed:
 * `closeFirst` then tries it beside the protections.
 */
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { isPositive } from '../../../trading/risk/limits/limits';
import type { Active, VenueOrder } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { mayBeClosed, requireMarket } from '../account/market-hours';
import type { IbkrRelaySnapshot, RelayOrder } from '../snapshot';
import type { IbkrCore, PlainOrder } from '../types';
import { closingOrder, directly, orderBody } from './body';
import { checkIbkrOrder, type Decision } from './check';
import { closeFirst } from './close-first';
import { isCount, post, postCancel } from './post';
import type { SeenPosition } from './protect';
import { delays, readUntil } from './read-until';
import { readForExit, runClose, watchLostStop } from './run-close';

const positionChanged = 'Le compte ou la position IBKR a changé. Vérifie les ordres et la position dans TWS.';

/**
 * An order in `PendingCancel` doesn't count as standing, so it is neither accepted as protection
 * nor cancelled a second time.
 */
const isStanding = ({ status }: RelayOrder) => status === 'Submitted' || status === 'PreSubmitted';

/** The working orders of a contract, when they are exactly the relay's protection of the whole position. */
export function dragCloseProtectionOrders(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  conId: number,
  { quantity, entryPrice }: { quantity: number; entryPrice: number },
  dragged: VenueOrder,
): RelayOrder[] | undefined {
  const { orders } = holdingIn(snapshot, account, conId);
  // All four fields must match: an order whose price was changed since the drag began is no longer
  // the one that was dragged.
  const isDragged = (row: RelayOrder) =>
    (['id', 'type', 'side', 'displayPrice'] as const).every(name => row[name] === dragged[name]);
  // A partly filled order fails here, because its size no longer says how much of the position it
  // covers.
  const isWholeProtection = (row: RelayOrder) =>
    row.owned &&
    row.protection &&
    row.side === (quantity > 0 ? 'SELL' : 'BUY') &&
    ['LMT', 'STP', 'STP LMT'].includes(row.type) &&
    isStanding(row) &&
    isCount(row.id) &&
    isPositive(row.displayPrice) &&
    row.filled === 0 &&
    isCount(row.remaining) &&
    row.remaining === row.quantity;
  // A repeated id would be counted twice in the sums below.
  const areDistinct = new Set(orders.map(({ id }) => id)).size === orders.length;
  if (!orders.some(isDragged) || !areDistinct || !orders.every(isWholeProtection)) return undefined;
  const size = Math.abs(quantity);
  // One untouched order of the full size is proof enough: a long position of 3 with a single sell
  // stop of 3 passes without the relay's record of protected positions.
  if (orders.length === 1 && orders[0].remaining === size) return orders;
  const covered = snapshot?.protectedPositions?.find(row => row.account === account && row.conId === conId);
  if (covered?.quantity !== quantity || covered.entryPrice !== entryPrice) return undefined;
  // Limit orders count as targets and the other types as stops. For a long 3 recorded with target
  // 110 and stop 90, limits of 1 and 2 at 110 sum to 3, and a stop of 3 at 90 does too. When the
  // record has no level on a side, the sum must be 0, so an order found there fails.
  function cover(isTarget: boolean, price: number | null): boolean {
    const rows = orders.filter(({ type }) => (type === 'LMT') === isTarget);
    const sum = rows.reduce((total, row) => total + row.quantity, 0);
    return rows.every(row => row.displayPrice === price) && sum === (Number.isFinite(price) ? size : 0);
  }
  return cover(true, covered.target) && cover(false, covered.stop) ? orders : undefined;
}

/** The protections whose cancellation TWS has yet to confirm. It fails when anything else has happened to them. */
function awaitedOf(snapshot: IbkrRelaySnapshot, protections: RelayOrder[]): RelayOrder[] {
  // The list can't be empty: `dragCloseProtectionOrders` returns it only when it contains the
  // dragged order.
  const [{ account, conId }] = protections;
  if (holdingIn(snapshot, account, conId).orders.some(row => !protections.some(({ id }) => id === row.id)))
    throw new Error('Un autre ordre IBKR est apparu. Vérifie les ordres ouverts dans TWS.');
  return protections.flatMap(before => {
    // A cancelled order has to be found with its final status. One that is missing from the
    // snapshot, or listed twice, is treated as uncertain below.
    const rows = snapshot.orders?.filter(row => row.id === before.id && row.account === account) ?? [];
    const [row] = rows;
    // Tested before the comparison of fields, which a fill would fail too, so that the trader
    // reads that a protection was executed. `before.filled` is 0 here, so one filled contract is
    // enough.
    if (row?.status === 'Filled' || (row?.filled ?? 0) > before.filled!)
      throw new Error(
        'Une protection IBKR a été exécutée pendant l’annulation. Vérifie la position dans TWS.',
      );
    const names = ['owned', 'protection', 'filled', 'type', 'side', 'quantity'] as const;
    if (rows.length !== 1 || names.some(name => row[name] !== before[name]))
      throw new Error(
        'L’état d’une protection IBKR est incertain. Vérifie la position et les ordres dans TWS.',
      );
    if (row.status === 'Cancelled' || row.status === 'ApiCancelled') return [];
    // "Annulé" is the relay's own word: TWS may still fill such an order.
    if (isStanding(row) || row.status === 'PendingCancel' || row.status === 'Annulé') return [row];
    throw new Error('TWS n’a pas confirmé l’annulation d’une protection. Vérifie les ordres ouverts.');
  });
}

/** Closes a position whose protection was dragged across the price, once TWS has cancelled all its protections. */
export async function closeFromProtectiveDrag(
  core: IbkrCore,
  seen: SeenPosition,
  dragged: VenueOrder,
  active: Active,
  crossed: () => boolean,
): Promise<ActionResult> {
  const { accounts } = core;
  const { account, instrument, quantity, entryPrice } = seen;
  const { conId, symbol } = instrument;
  const isOwn = dragged.protection && dragged.owned && dragged.account === account && dragged.conId === conId;
  if (!isOwn || !isCount(Math.abs(quantity)) || !active()) return unsent(positionChanged);
  // Up to the first cancellation each way out leaves the protections as they are.
  return runClose(core, seen, active, async (turn, left) => {
    function requireUnchanged(snapshot: IbkrRelaySnapshot): void {
      const { position } = holdingIn(snapshot, account, conId);
      const isSame = position?.quantity === quantity && position.entryPrice === entryPrice;
      if (!isSame || !turn.active() || !accounts.canTrade(account)) throw new Error(positionChanged);
    }
    if (!(await readForExit(core, seen)))
      return refused('Le compte IBKR ne peut pas être lu : ses protections restent en place.', {
        technical: true,
      });
    const first = accounts.snapshot()!;
    requireUnchanged(first);
    const protections = dragCloseProtectionOrders(first, account, conId, seen, dragged);
    if (!protections)
      return refused(
        'Vérifie que les protections IBKR du relais couvrent toute la position et qu’aucun autre ordre du contrat n’est ouvert.',
      );
    // Asked again after the read, as the price may have come back meanwhile, and before anything
    // is cancelled.
    if (!crossed())
      return unsent(
        'Le cours ou le niveau a changé. Recommence le déplacement si tu veux fermer la position.',
      );
    function assess(snapshot: IbkrRelaySnapshot): RelayOrder[] {
      // Goes before `requireUnchanged`: a fill also changes the position, and its own message says
      // more.
      const awaited = awaitedOf(snapshot, protections!);
      requireUnchanged(snapshot);
      return awaited;
    }

    requireMarket(core, instrument);
    const uncertain =
      'Résultat de la clôture incertain. Vérifie la position et les ordres dans TWS avant de réessayer.';
    async function send(order: PlainOrder, decision: Decision): Promise<ActionResult> {
      left();
      const request = { ...orderBody(seen, order), ...directly('close'), ...decision };
      const { id } = await post(core, request, uncertain);
      return accepted(`Clôture IBKR au marché transmise · #${id} · ${symbol}`, { orderId: id });
    }
    // Without a result the close was refused beside the open orders and there is still time, so
    // the usual path goes on: cancel, then close.
    if (mayBeClosed(core, instrument)) {
      const result = await closeFirst(core, turn, seen, send);
      if (result) return result;
    }
    watchLostStop(core, seen);
    let awaited = protections;
    for (const { id } of protections) {
      // Cancelling one order may end another. If the read after the first cancellation shows the
      // second as cancelled or pending, no request is made for it.
      if (!awaited.some(row => row.id === id && isStanding(row))) continue;
      await postCancel(core, account, id, conId);
      // Reading between cancellations stops the loop at the first fill or foreign order, with the
      // remaining protections left in place.
      awaited = assess(await accounts.syncSnapshot(account, symbol));
    }
    // `undefined` asks for another read, while an error from `assess` ends the wait.
    const areGone = (snapshot: IbkrRelaySnapshot) => !assess(snapshot).length || undefined;
    // The loop has just read the account, so the first delay is skipped. If a cancellation is
    // still pending at the end, no close is sent: both could fill.
    if (awaited.length && !(await readUntil(core, { account, symbol }, delays.cancel.slice(1), areGone)))
      return refused('Annulation en attente dans TWS. La clôture au marché n’a pas été envoyée.');

    const order = closingOrder(seen);
    const body = orderBody(seen, order);
    // Checked on the account as it stands after the cancellations, since each of them may have
    // changed the revision that the request must carry.
    const decision = checkIbkrOrder(core, turn, body, { context: symbol, intent: 'close' });
    if (decision.revision === undefined) return refused(positionChanged);
    return send(order, decision);
  });
}
