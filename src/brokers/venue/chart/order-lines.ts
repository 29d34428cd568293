/*
 * Turns the working orders of a chart context into the lines drawn for them. Orders without a
 * drawable price, or attached to another order, drop out first; the rest are grouped under a key.
 * A group of one becomes a single line, while a larger group shares one line with a list of
 * choices. The bare line is built first, and cancel, drag and exit estimate are laid over it for
 * owned orders. Nothing is kept between calls: what is being dragged or drafted is read from the
 * desk's board each time.
 */
import { number } from '../../../shell/formats';
import { sideColor, tagColor } from '../../../trading/chart-orders/colors';
import { cancelTexts, exitOf } from '../../../trading/chart-orders/rows/exit-estimate';
import type { LineCancel, OrderLevel } from '../../../trading/chart-orders/types';
import { exitSideOf, remainingOf } from '../../../trading/dangers/contract-holding';
import { fromRelaySide } from '../../../trading/sides';
import { cancelIbkrChartOrder } from '../cancel-order';
import {
  canCancelIbkrChartOrder,
  canMoveIbkrOrder,
  hasFixedPrice,
  ibkrProtectionNotice,
  ibkrProtectionType,
  isAttached,
  lineIdOf,
  sideWord,
} from '../order-rules';
import type { RelayDesk } from '../relay-desk';
import { sentence } from '../sentence';
import type { BrokerChartContext, VenueOrder } from '../types';
import { orderDrag } from './moves';

const warningColor = '#ffdc78';
const typeNames: Record<string, string> = { LMT: 'Limite', STP: 'Stop', 'STP LMT': 'Stop limite' };

/** The order has a price to be drawn at. */
export const isPriced = ({ displayPrice }: VenueOrder): boolean =>
  Number.isFinite(displayPrice) && displayPrice! > 0;

/**
 * Protection wins over the order type, and an entry with a protected limit or a bracket reads the
 * same whatever its type. A type missing from typeNames is shown under its raw name.
 */
function typeName(order: VenueOrder): string {
  if (order.protection) return ibkrProtectionType(order);
  return order.protectedLimit || order.entryBracket
    ? 'Limite protégée'
    : (typeNames[order.type] ?? order.type);
}

/** The line of an order, or of several equal protections, without what can be done to it. */
export function orderLine(context: BrokerChartContext, ...orders: VenueOrder[]): OrderLevel {
  // Type, side, price, notice and colour come from the first order alone, so pass at least one
  // order, and several only when they agree on these. The ids and the count take in all of them.
  const [order, another] = orders;
  const { provider } = context;
  const type = typeName(order);
  const notice = provider === 'IBKR' ? ibkrProtectionNotice(order) : undefined;
  const ids = another ? ` · ${orders.map(({ id }) => `#${id}`).join(', ')}` : ` #${order.id}`;
  // Remainders of 2 and 1 give 3, and the shared tag then ends in "3 ct".
  const count = orders.reduce((sum, member) => sum + remainingOf(member), 0);
  const color = order.protection ? tagColor(type) : sideColor(fromRelaySide(order.side));
  const { status, orderError, orderWarning, whyHeld } = order;
  return {
    id: order.owned ? lineIdOf(order) : undefined,
    role: 'order',
    kind: 'replay-order',
    label: sentence(provider, `${sideWord(order)} ${type}${ids}`, !order.owned && 'TWS', notice),
    tag: another
      ? `${provider} ${type} · ${count} ct`
      : `${provider} ${type} ${sideWord(order).toLowerCase()}${ids}`,
    price: order.displayPrice!,
    color: notice ? warningColor : color,
    contracts: { count },
    notice: notice
      ? { text: notice, title: sentence(type, status, orderError, orderWarning, whyHeld) }
      : undefined,
  };
}

/** Equal for the orders of one protection that IBKR holds in pieces; an order that stands alone has its own. */
function ibkrChartProtectionKey(context: BrokerChartContext, order: VenueOrder): string {
  const { side, type, displayPrice, limitPrice } = order;
  // A stop limit without a finite limit stays apart: JSON writes NaN or a missing value as null,
  // which would make different orders look equal.
  const merges =
    context.provider === 'IBKR' &&
    !context.equity &&
    order.owned &&
    order.protection &&
    remainingOf(order) > 0 &&
    hasFixedPrice(order) &&
    (type !== 'STP LMT' || Number.isFinite(limitPrice));
  if (!merges) return lineIdOf(order);
  // Null for the other types, so that a leftover limitPrice can't split orders that are otherwise
  // equal.
  const limit = type === 'STP LMT' ? limitPrice : null;
  // This text also becomes the id of the merged line, so the id holds while these values do,
  // whichever members come or go. With the notice in it, orderLine may take the notice from the
  // first member.
  return JSON.stringify([
    order.account,
    order.conId,
    side,
    type,
    displayPrice,
    limit,
    ibkrProtectionNotice(order),
  ]);
}

function orderExit({ position, scope }: BrokerChartContext, order: VenueOrder, count: number) {
  // An order that would add to the position, or a position without an entry price, gets no
  // estimate.
  if (!position?.entryPrice || order.side !== exitSideOf(position.quantity)) return undefined;
  const { quantity, entryPrice: average } = position;
  // The last argument is true for a plain stop only; a stop limit passes false.
  return exitOf({ quantity, average }, count, scope?.state.contract, order.type === 'STP');
}

function controlsOf(desk: RelayDesk, context: BrokerChartContext, order: VenueOrder) {
  const linked = context.scope !== undefined && desk.isLinked(context.scope.key, order.id);
  const cancel: LineCancel = {
    ...cancelTexts(`#${order.id}`, order.displayPrice!),
    enabled: canCancelIbkrChartOrder(context, order, linked),
    run: () => void cancelIbkrChartOrder(desk, context, order),
  };
  // A busy desk leaves the line without a drag, while cancel stays on it and has its own enabled
  // flag.
  const moves = !desk.busy() && canMoveIbkrOrder(context, order);
  return { cancel, drag: moves ? () => orderDrag(desk, context, order) : undefined };
}

function singleLine(desk: RelayDesk, context: BrokerChartContext, order: VenueOrder): OrderLevel {
  const line = orderLine(context, order);
  // An order that isn't owned is display only: no id, controls or exit estimate.
  if (!order.owned) return line;
  // The tag must follow the spread of line, or the full tag would overwrite the short one of a
  // grouped desk.
  return {
    ...line,
    ...controlsOf(desk, context, order),
    tag: desk.grouped() ? `#${order.id}` : line.tag,
    exit: orderExit(context, order, remainingOf(order)),
  };
}

/** The shared line keeps its row and its choices while a member is away: the trader may be holding that row's grip. */
function mergedLines(
  desk: RelayDesk,
  context: BrokerChartContext,
  key: string,
  members: VenueOrder[],
): OrderLevel[] {
  const movingId = desk.board.dragged()?.lineId ?? desk.board.draft()?.moves;
  const moving = members.find(order => lineIdOf(order) === movingId);
  // Leaves the moving member out of ids and count: of three orders of 1 contract, dragging one
  // leaves 2 here. Of two orders, one remains and the tag takes its single-order form.
  const line = orderLine(context, ...members.filter(order => order !== moving));
  const type = ibkrProtectionType(members[0]);
  // The moving member is still among the choices. toSorted copies, so the order of members itself
  // doesn't change.
  const choices = members
    .toSorted((a, b) => Number(a.id) - Number(b.id))
    .map(order => ({ id: String(order.id), text: `#${order.id}`, ...controlsOf(desk, context, order) }));
  const merged: OrderLevel = {
    ...line,
    id: key,
    exit: orderExit(context, members[0], line.contracts!.count),
    cancel: {
      text: 'Annuler…',
      title: 'Choisir l’ordre à annuler sur cette ligne.',
      enabled: choices.some(({ cancel }) => cancel.enabled),
      // Does nothing on purpose of the shared line: each choice carries the cancel of its own
      // order.
      run() {},
    },
    members: {
      label: `Sélectionner un ordre ${type} à ${number(line.price)}`,
      placeholder: `${type} · ${members.length} ordres`,
      choices,
    },
  };
  return moving ? [merged, singleLine(desk, context, moving)] : [merged];
}

/** The lines of the account's working orders. Protections that wait for their entry have none. */
export function ibkrChartOrderLevels(desk: RelayDesk, context: BrokerChartContext): OrderLevel[] {
  const drawn = context.orders.filter(order => isPriced(order) && !isAttached(order, context.orders));
  // A Map keeps insertion order, so a merged line takes the place of its first order.
  const lines = new Map<string, VenueOrder[]>();
  for (const order of drawn) {
    const key = ibkrChartProtectionKey(context, order);
    lines.set(key, [...(lines.get(key) ?? []), order]);
  }
  return [...lines].flatMap(([key, members]) =>
    members.length > 1 ? mergedLines(desk, context, key, members) : singleLine(desk, context, members[0]),
  );
}
