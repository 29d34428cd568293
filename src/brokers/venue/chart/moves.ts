/*
 * Handles the dragging of an order's line, from the press to the broker. The press records how a
 * protection of the whole position stood; the drop rounds the price and decides between moving the
 * order and closing the position at the market. The result is sent at once or staged for a click,
 * and in both cases the state is read again before anything leaves. A drag whose situation has
 * changed is reported as unsent, so it never turns silently into the other operation.
 */
import { roundToTick } from '../../../market-time/levels/price-grid';
import { number } from '../../../shell/formats';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import type { LineDrag } from '../../../trading/chart-orders/types';
import { exitSideOf, remainingOf } from '../../../trading/dangers/contract-holding';
import { fromRelaySide } from '../../../trading/sides';
import { ibkrProtectedAddCoverage } from '../../ibkr/protection/protected-add';
import { canMoveIbkrOrder, findUnchanged, hasFixedPrice, holds, lineIdOf } from '../order-rules';
import {
  fieldDirection,
  fieldOfOrder,
  ibkrProtectionContext,
  ibkrProtectionEstimate,
  validIbkrProtectionLevel,
} from '../protection/fields';
import { wrongSideText } from '../protection/send';
import { ibkrProtectionPrice } from '../quotes';
import { contextOf, ibkrScopeMatches, pauseOf, type RelayDesk } from '../relay-desk';
import { tickOf } from '../scope';
import { sentence } from '../sentence';
import type { Active, BrokerChartContext, RelayScope, VenueOrder } from '../types';

/** How things stood when the trader took a protection of the whole position in hand. */
export interface ProtectiveDrag {
  /**
   * Signed: negative for a short position. The entry price is the position's average.
   */
  position: { quantity: number; entryPrice: number };
  /** 1 when the order belongs above the price, -1 when below. */
  direction: number;
  /**
   * The market price at the reading, kept so that the drop can be judged both by it and by the
   * price of the moment.
   */
  reference: number;
}

/** An order, as the trader saw it, and its new price. */
export interface ChartMove {
  scope: RelayScope;
  /**
   * A snapshot. It is compared with the desk's present order before sending, and a difference
   * stops the move.
   */
  order: VenueOrder;
  price: number;
  /**
   * Absent for an entry, or for a protection that may not stand for a close; such a drag can only
   * move the order.
   */
  protective?: ProtectiveDrag;
}

const movedOn = unsent('Le compte ou l’ordre a changé. Le nouveau prix n’a pas été envoyé.');

/** Nothing unless dragging this order across the price would stand for closing the position. */
export function readChartProtectiveDrag(
  desk: RelayDesk,
  scope: RelayScope,
  seen: VenueOrder,
): ProtectiveDrag | undefined {
  const context = desk.grouped() || desk.paused() ? undefined : contextOf(desk, scope);
  const position = ibkrProtectionContext(context);
  // Looks the order up again rather than trusting the snapshot; one that has changed or gone ends
  // the reading.
  const order = findUnchanged(context, seen);
  if (!context || !position || !order?.protection || !hasFixedPrice(order)) return undefined;
  const { quantity, average, reference } = position;
  const field = fieldOfOrder(order);
  const direction = fieldDirection(field, quantity);
  // The order must speak for the entire position: its remaining quantity equals the position's, or
  // its price is the covered level of that field. One foreign order on the contract is enough to
  // rule the close out, since closing also cancels the contract's orders. Last, the order must
  // still be on its own side: a TP at 21,020 with the price at 21,000 gives 20 × 1 > 0.
  const closes =
    Number.isSafeInteger(quantity) &&
    Number.isFinite(average) &&
    order.side === exitSideOf(quantity) &&
    canMoveIbkrOrder(context, order) &&
    context.orders.every(({ owned }) => owned) &&
    (remainingOf(order) === Math.abs(quantity) ||
      ibkrProtectedAddCoverage(context)?.[field] === order.displayPrice) &&
    (order.displayPrice! - reference) * direction > 0;
  return closes ? { position: { quantity, entryPrice: average }, direction, reference } : undefined;
}

function chartProtectiveDragCrossed(
  desk: RelayDesk,
  { scope, order, price, protective }: ChartMove,
): boolean {
  // Reads everything again, so a position that grew, shrank or changed its average since the press
  // counts as not crossed.
  const now = protective && readChartProtectiveDrag(desk, scope, order);
  // Touching the price is enough. For a TP above a price of 21,000, a drop at 21,000 gives 0 and
  // one at 20,995 gives -5: both cross. At 21,005 it is 5, and the drop stays a move.
  return (
    now !== undefined &&
    now.position.quantity === protective?.position.quantity &&
    now.position.entryPrice === protective.position.entryPrice &&
    (price - now.reference) * now.direction <= 0
  );
}

async function closeChartFromProtectiveDrag(desk: RelayDesk, move: ChartMove): Promise<ActionResult> {
  const { scope, order } = move;
  const { position } = move.protective!;
  // Kept apart from the condition below because it also fails under a pause and when the order
  // itself changes, which must not interrupt a close already under way.
  const crossed = () => chartProtectiveDragCrossed(desk, move);
  if (!crossed())
    return unsent('Le cours, le TP/SL ou la position a changé avant la fermeture. Reprends le glissement.');
  // Where the chart is scrolled to no longer counts: the stops may be gone by then, and the close must follow.
  const active = () =>
    !desk.grouped() && holds(contextOf(desk, scope), position.quantity, position.entryPrice);
  return desk.broker(scope.provider).closeFromDrag(scope, position, order, active, crossed);
}

async function modify(
  desk: RelayDesk,
  { scope, order, price }: ChartMove,
  wanted: Active,
): Promise<ActionResult> {
  // A pause holds back protections only; an ordinary order may still be moved.
  const pause = order.protection && pauseOf(desk);
  if (pause) return unsent(pause);
  const context = contextOf(desk, scope);
  if (!findUnchanged(context, order)) return movedOn;
  // A Rithmic protection is checked here for the right side of the price. For both providers the
  // broker also receives a way to read the current price when it sends.
  if (scope.provider === 'Rithmic' && order.protection) {
    const position = ibkrProtectionContext(context);
    if (!position || !validIbkrProtectionLevel(position, fieldOfOrder(order), price))
      return refused(wrongSideText);
  }
  // Joins the desk's own condition with the scope, so a switch of account or contract during the
  // sending stops the move.
  const active = () => wanted() && ibkrScopeMatches(desk, scope);
  return desk
    .broker(scope.provider)
    .move(scope, order, price, active, () => ibkrProtectionPrice(desk.context()));
}

function describe(
  context: BrokerChartContext,
  { scope, order, price, protective }: ChartMove,
  closes: boolean,
) {
  if (closes) {
    // Only a drag with a protective reading can close, so the position is there whenever closes is
    // true.
    const size = Math.abs(protective!.position.quantity);
    const action = `Fermer ${size} ct au marché et annuler les ordres de cette échéance.`;
    return sentence(context.label, scope.contract.symbol, action);
  }
  // An estimate makes sense only for an exit, so an entry gets none.
  const position = order.protection ? ibkrProtectionContext(context) : undefined;
  const estimate = position && ibkrProtectionEstimate(position, price);
  return sentence(`Ordre ${scope.provider} #${order.id}`, `Nouveau prix ${number(price)}`, estimate);
}

/** Turns a drop into a move, or into a close when a protection has crossed the price; at once or after a click. */
export function prepareIbkrChartMove(desk: RelayDesk, dropped: ChartMove): void {
  const { scope, order, protective } = dropped;
  // Rounded first, so that the side, the text and the order all use the same price.
  const price = roundToTick(dropped.price, tickOf(scope));
  // Written as a negation so that NaN is dropped too. A line put back where it was does nothing,
  // without a message.
  if (!(price > 0) || price === order.displayPrice) return;
  const context = contextOf(desk, scope);
  const move = { ...dropped, price };
  const closes = chartProtectiveDragCrossed(desk, move);
  // Compares the drop with the price at the press, while closes uses the present one. If a TP is
  // dropped at 20,995 against 21,000 and the market has meanwhile reached 20,990, the drop was
  // across but no longer is: it is refused, for the trader meant a close and not a move.
  const wasAcross = protective && (price - protective.reference) * protective.direction <= 0;
  if (!context) desk.report(movedOn);
  else if (wasAcross && !closes)
    desk.report(
      unsent('Le cours, le TP/SL ou la position a changé. Reprends le glissement sur le graphique actuel.'),
    );
  else if (desk.sendsDirectly()) sendIbkrChartMove(desk, move, closes);
  else stageMove(desk, context, move, closes);
}

function sendIbkrChartMove(desk: RelayDesk, move: ChartMove, closes: boolean): void {
  // A close runs inside the desk's closing guard and as an exit, a move as an entry. Only the move
  // takes the condition that the run provides; the close builds its own.
  if (closes) void desk.closing.run(() => desk.run('exit', () => closeChartFromProtectiveDrag(desk, move)));
  else void desk.run('entry', wanted => modify(desk, move, wanted));
}

function stageMove(desk: RelayDesk, context: BrokerChartContext, move: ChartMove, closes: boolean): void {
  const { scope, order, price } = move;
  desk.board.stage({
    price,
    side: fromRelaySide(order.side),
    line: { label: closes ? 'Fermeture au marché' : 'Nouveau prix', tag: `${scope.provider} · À confirmer` },
    confirm: {
      text: closes ? 'Fermer au marché + annuler' : `Confirmer le nouveau prix ${scope.provider}`,
      enabled: true,
    },
    moves: lineIdOf(order),
    // The choice is fixed at staging, so the click does what the button says. A close still tests
    // the crossing again and is refused when it no longer holds.
    send: () => sendIbkrChartMove(desk, move, closes),
  });
  desk.board.say(describe(context, move, closes));
}

/** Takes an order's line in hand. */
export function orderDrag(
  desk: RelayDesk,
  { scope }: BrokerChartContext,
  order: VenueOrder,
): LineDrag | undefined {
  if (!scope) return undefined;
  const read = () => readChartProtectiveDrag(desk, scope, order);
  // Read at the press, before the drag begins, because the drop needs the position as the trader
  // saw it.
  const protective = read();
  return {
    price: order.displayPrice!,
    lineId: lineIdOf(order),
    // The account may have been unread for just the moment of the press.
    drop: price => prepareIbkrChartMove(desk, { scope, order, price, protective: protective ?? read() }),
  };
}
