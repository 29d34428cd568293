/*
 * Turns what the trader asks for on a contract into a draft, with its scope, what the view showed
 * and a French summary, or into a refusal that carries the reason. Requests for one order or for
 * the position come in through prepareAction, which sends the move of a protective order one way
 * and the rest another; those for the whole contract have their own entry. Ways out of a position
 * ask mayExit and can do without a view, while other actions need a loaded one from available. A
 * protection dragged across the market ends in the same close draft as a plain close.
 */
import { number } from '../../../shell/formats';
import { RiskOrderBlock } from '../../risk/orders/order-block';
import type { ZirivezOrder } from '../../types';
import { available, type Loaded, liveScope, mayExit } from '../account/availability';
import { heardOpen, isDeaf, isReadLate, lastKnown, mayBeHidden } from '../account/open-now';
import type { Connection, Core } from '../account/state';
import { judgeOrder, showBlock } from '../checks/entry-checks';
import { riskState } from '../checks/metrics';
import { accountUnavailable, exitUnavailable } from '../orders/lane';
import { placedLately } from '../orders/sent-orders';
import { alignedPrice, protectivePriceFields, zirivezOrderPrice } from '../orders/wire';
import { onItsSide, protectiveOrders } from '../protection/protection';
import { findOrder, positionLabel, reduces, remainingSize, sameOrderRevision, scopeLabel } from '../records';
import type {
  CloseDraft,
  ContractAction,
  ContractDraft,
  ManagementDraft,
  ProtectionDraft,
  ProtectionTag,
  Refusal,
} from '../types';
import { orderIdsOf } from './cancel-for-close';
import { notReversible, reversibleOrders } from './reverse';

/** Why an order that isn't as the trader saw it is left alone. */
export const orderChanged = 'L’ordre a changé sur VevozudU. Vérifie son état avant de le modifier.';

const offGrid = 'Indique un nouveau prix aligné sur le tick du contrat.';
const noPosition = 'Aucune position ouverte sur ce contrat.';
const unchanged: Refusal = { error: 'Le prix de l’ordre est inchangé.', quiet: true };

/** Why the account's rules refuse to move an order; their dialog has opened. */
export function amendmentRefusal(core: Core, connection: Loaded, order: ZirivezOrder): Refusal | undefined {
  const { scope, view } = connection;
  // The order is judged with remainingSize in place of its full size, so what has already filled
  // doesn't count a second time.
  const { block } = judgeOrder(core, scope, { ...order, size: remainingSize(order) }, view);
  if (block) return showBlock(core, block);
  const { reason } = riskState(core, connection);
  // A standing risk reason still lets through an order that reduces the position. The block of
  // judgeOrder above has no such exception. Undefined means that the order may be moved.
  return reason && !reduces(order, view.position) ? showBlock(core, new RiskOrderBlock(reason)) : undefined;
}

function prepareClose(core: Core): CloseDraft | Refusal {
  // The fallback to an empty object lets the destructuring go on when no exit is possible; the
  // missing scope then tells of it.
  const { scope, view } = mayExit(core) ?? {};
  if (!scope) return { error: exitUnavailable(core) };
  const { position, orders = [] } = view ?? {};
  // An empty view refuses the close only when it can be relied on. Otherwise the draft is made
  // with an undefined position, which the summary calls "inconnue".
  if (!position && !mayHidePosition(core, core.connection!)) return { error: noPosition };
  return {
    kind: 'close',
    scope,
    path: '/Position/closeContract',
    body: { contractId: scope.contract.id },
    position,
    orderIds: orderIdsOf({ orders }),
    summary: `${scopeLabel(scope)} · Fermer la position ${position ? positionLabel(position) : '(inconnue)'} et annuler tous les ordres ouverts du contrat`,
  };
}

/** Makes the draft of a close, a cancellation or an amendment from what the trader saw. */
export function prepareManagement(
  core: Core,
  action: 'close' | 'cancel' | 'modify',
  seen?: ZirivezOrder,
  rawPrice?: number,
): ManagementDraft | Refusal {
  // Has to come before the check of available: a close must stay possible while there is no view
  // to read.
  if (action === 'close') return prepareClose(core);
  const connection = available(core);
  if (!connection) return { error: accountUnavailable };
  const { scope, view } = connection;
  const item = findOrder(view.orders, seen);
  if (!seen || !item) return { error: orderChanged };
  const orderId = item.id;
  // A cancellation skips the revision and price checks below: an order that has changed since the
  // trader saw it can still be cancelled, as long as it is found in the view.
  if (action === 'cancel') {
    const summary = `${scopeLabel(scope)} · Annuler l’ordre #${orderId}`;
    return { kind: 'cancel', scope, path: '/Order/cancel', body: { orderId }, item, summary };
  }
  const refusal = amendmentRefusal(core, connection, item);
  if (refusal) return refusal;
  if (!sameOrderRevision(seen, item)) return { error: orderChanged };
  const { tickSize } = scope.contract;
  const price = alignedPrice(rawPrice, tickSize);
  const fields = price === undefined ? undefined : protectivePriceFields(item, price, tickSize);
  if (!fields || !Object.values(fields).every(Number.isFinite)) return { error: offGrid };
  // Compares the aligned price, not the raw one, as that is what would be sent.
  if (price === zirivezOrderPrice(item)) return unchanged;
  const summary = `${scopeLabel(scope)} · Modifier l’ordre #${orderId} à ${number(price)}`;
  return { kind: 'modify', scope, path: '/Order/modify', body: { orderId, ...fields }, item, summary };
}

/**
 * Whatever isn't type 1 counts as a stop, so the tag alone doesn't prove that an order is
 * protective. Callers look the order up among protectiveOrders as well.
 */
const tagOf = (order: ZirivezOrder): ProtectionTag => (order.type === 1 ? 'TP1' : 'SL1');

/** Makes the draft that moves a take-profit or stop; dragged across the market, it may close the position instead. */
export function prepareProtection(
  core: Core,
  seen: ZirivezOrder,
  rawPrice: number,
  { closeOnCross = false } = {},
): ProtectionDraft | CloseDraft | Refusal {
  const connection = available(core, undefined, true);
  const position = connection?.view.position;
  const protection = tagOf(seen);
  const item = position && findOrder(protectiveOrders(connection.view.orders, position, protection), seen);
  if (!item || !sameOrderRevision(seen, item))
    return { error: 'Le TP/SL a changé sur VevozudU. Reprends le déplacement après la synchronisation.' };
  const { scope } = connection;
  const price = alignedPrice(rawPrice, scope.contract.tickSize);
  if (price === undefined) return { error: offGrid };
  if (price === zirivezOrderPrice(item)) return unchanged;

  const last = liveScope(core, scope)?.tradePrice;
  // Without a last price nobody can tell whether the market was crossed, so the drag stays a plain
  // move.
  if (closeOnCross && last !== undefined && !onItsSide(position, protection, price, last)) {
    // The close takes the whole contract, not the order's share: with a position of 3 and 1 left
    // on the order, it would close 3 where the trader dragged 1.
    if (remainingSize(item) !== position.size)
      return {
        error: 'Pour fermer au marché par glissement sur VevozudU, l’ordre doit couvrir toute la position.',
      };
    const close = prepareClose(core);
    // Only a refusal has an error, so its absence marks a real draft, which then keeps the dragged
    // order as its source.
    return close.error === undefined ? { ...close, closeSource: item, closeAtMarket: true } : close;
  }
  return {
    kind: 'protection',
    scope,
    path: '/Order/modify',
    protection,
    item,
    position,
    price,
    authorizedBody: { orderId: item.id, ...protectivePriceFields(item, price, scope.contract.tickSize) },
    summary: `${scopeLabel(scope)} · Modifier ${protection.slice(0, 2)} #${item.id} à ${number(price)}`,
  };
}

/** Makes the draft of an action, as the move of a protection where the order is one. */
export function prepareAction(
  core: Core,
  action: 'close' | 'cancel' | 'modify',
  seen?: ZirivezOrder,
  price?: number,
): ManagementDraft | ProtectionDraft | Refusal {
  const view = core.connection?.view;
  // This only picks the route; prepareProtection looks the order up again. As closeOnCross isn't
  // passed, a price across the market makes no close from here.
  if (action === 'modify' && seen && view?.position)
    if (findOrder(protectiveOrders(view.orders, view.position, tagOf(seen)), seen))
      return prepareProtection(core, seen, price ?? Number.NaN);
  return prepareManagement(core, action, seen, price);
}

/** The view shows no position, but can't be relied on: whoever wants to be flat gets out of what there is. */
const mayHidePosition = (core: Core, { scope, view }: Connection): boolean =>
  !view?.position &&
  (!view ||
    !!heardOpen(core, scope.contract.id) ||
    // The positions may have come without their orders.
    !!lastKnown(core, scope.contract.id).position ||
    isReadLate(core) ||
    isDeaf(core) ||
    mayBeHidden(core, scope.contract.id));

/** Makes the draft that reverses, flattens or clears the whole contract. */
export function prepareContractAction(core: Core, kind: ContractAction): ContractDraft | Refusal {
  const connection = kind === 'flatten' ? mayExit(core) : available(core);
  // Only a flatten can be unread; for the other kinds a missing view is a refusal just below.
  const unread = kind === 'flatten' && !!connection && mayHidePosition(core, connection);
  if (!connection || !(connection.view || unread))
    return { error: kind === 'flatten' ? exitUnavailable(core) : accountUnavailable };
  const { scope, view } = connection;
  const { position, orders = [] } = view ?? {};
  const draft = (label: string): ContractDraft => ({
    kind,
    scope,
    position,
    orderIds: orderIdsOf({ orders }),
    unread,
    summary: `${scopeLabel(scope)} · ${label}`,
  });
  // Orders placed lately count too, since the list may not show them yet.
  if (kind === 'cancel-all')
    return orders.length || placedLately(core, scope.contract.id).length
      ? draft('Annuler les ordres ouverts de ce contrat')
      : { error: 'Aucun ordre ouvert sur ce contrat.' };
  // Orders without a position are enough here, unlike for a reversal.
  if (kind === 'flatten')
    return position || orders.length || unread
      ? draft('Annuler les ordres et liquider la position de ce contrat')
      : { error: noPosition };
  if (!position) return { error: noPosition };
  if (!reversibleOrders({ orders, position })) return { error: notReversible };
  const verb = orders.length ? 'Annuler le TP Limit et inverser' : 'Inverser';
  // Twice the size, as one order both closes and reopens: from 3 contracts long, selling 6 leaves
  // 3 short.
  return draft(`${verb} ${positionLabel(position)} par un ordre Market de ${2 * position.size} contrats`);
}
