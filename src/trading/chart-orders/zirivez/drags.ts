/*
 * Makes the drags for a broker's order and for a target that this page watches itself. Each drag
 * keeps the controller and position known when it was taken in hand; on the drop, the controller
 * turns the new price into a draft or a refusal. A draft bound for the broker is then submitted at
 * once or staged on the chart for confirmation, while a watched target is normally armed through
 * the controller without either.
 */
import { fromZirivezSide } from '../../sides';
import type { TargetTag } from '../../targets/types';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { canMove, zirivezOrderPrice } from '../../zirivez/orders/wire';
import { protectiveOrders, zirivezProtectionOrders } from '../../zirivez/protection/protection';
import { exitSide, findOrder } from '../../zirivez/records';
import type { BrokerView, Refusal, ZirivezDraft } from '../../zirivez/types';
import type { LineDrag } from '../types';
import { showRefusal, type ZirivezVenueContext } from './context';
import { localTargetLine, orderLineId } from './order-lines';
import { zirivezChartDraft } from './route';

function offerMove(
  context: ZirivezVenueContext,
  line: { id?: string; side: number },
  price: number,
  draft: ZirivezDraft | Refusal,
) {
  if (draft.error !== undefined) return showRefusal(context, draft);
  if (context.sendsDirectly()) return context.submit(draft);
  // A drop can end in a market close instead of a new price, and the trader must see which of the
  // two is being confirmed.
  const text = draft.kind === 'close' ? 'Fermer au marché + annuler' : 'Confirmer le nouveau prix';
  const staged = zirivezChartDraft(context, draft, price, fromZirivezSide(line.side), text);
  context.board.stage({ ...staged, moves: line.id });
}

/** Why a take-profit or a stop can no longer be dropped: it or its position isn't what the trader took in hand. */
function liveTargetError(
  view: BrokerView | undefined,
  seen: ZirivezPosition,
  order: ZirivezOrder,
  tag: TargetTag,
) {
  const position = view?.position;
  // Compares fields, not objects, so a refreshed view of the same position passes, while a size
  // gone from 3 to 2 fails. The order must also still be among those protecting the position; with
  // no view at all the result is the same refusal.
  const isSame =
    position &&
    (['accountId', 'id', 'size', 'type'] as const).every(field => position[field] === seen[field]) &&
    findOrder(protectiveOrders(view.orders ?? [], position, tag), order);
  if (!isSame) return 'La position ou son TP/SL a changé. Reprends le déplacement.';
  return Number.isFinite(view.tradePrice) ? undefined : 'Le dernier prix du contrat est indisponible.';
}

/** The drag of an order; nothing when it can't move now. */
export function zirivezOrderDrag(
  context: ZirivezVenueContext,
  view: BrokerView,
  order: ZirivezOrder,
): LineDrag | undefined {
  const controller = context.controller();
  if (!controller || !canMove(order)) return undefined;
  const id = orderLineId(order);
  const line = { price: zirivezOrderPrice(order)!, lineId: id };
  const offer = (price: number, draft: ZirivezDraft | Refusal) =>
    offerMove(context, { id, side: order.side }, price, draft);
  const tag = order.type === 1 ? 'TP1' : 'SL1';
  const { position } = view;
  // Comes before the `canSend` test below, so an order that protects the position can be taken in
  // hand even when that flag is false. Its conditions are checked at the drop instead.
  if (position && findOrder(zirivezProtectionOrders(view, tag), order))
    return {
      ...line,
      drop(price) {
        // Asks the controller for the view as it is at the drop; `position` and `order` are still
        // those from the start of the drag.
        const error = liveTargetError(controller.get(), position, order, tag);
        if (error) return showRefusal(context, { error });
        // Disarms only after the check has passed: a drop refused above leaves the waiting button
        // armed.
        context.board.arm();
        context.board.say('');
        offer(price, controller.prepareProtection(order, price, { closeOnCross: true }));
      },
    };
  if (!view.canSend) return undefined;
  return {
    ...line,
    drop: price => offer(price, controller.prepareManagement('modify', order, price)),
  };
}

/**
 * The drag of a level that this page watches, from `price` on. It is armed at once, as nothing goes to the broker; a stop
 * dropped across the market closes the position, and asks first unless orders leave directly.
 */
export function localTargetDrag(
  context: ZirivezVenueContext,
  { position, localTargets, canSend, contract }: BrokerView,
  tag: TargetTag,
  price: number,
): LineDrag | undefined {
  const controller = context.controller();
  if (!controller || !position || !canSend || context.embedded) return undefined;
  const previous = localTargets?.[tag];
  const line = (at: number) => localTargetLine(tag, at, position, contract);
  // A target not yet placed has no line to follow the pointer, so the id stays empty and `line`
  // draws one at each price.
  const id = previous === undefined ? undefined : line(previous).id;
  return {
    price,
    line,
    lineId: id,
    drop(to) {
      // Disarms before anything is prepared, so here even a refused drop ends the placement.
      context.board.arm();
      context.board.say('');
      // Only a target that already existed may turn into a close when dropped across the market; a
      // first placement doesn't ask for that.
      const draft = controller.prepareLocalTarget(tag, to, position, {
        closeOnCross: previous !== undefined,
      });
      // Three ways out: the refusal is shown, the target is armed in place of `previous`, or a
      // market close is offered. The last is reached only when orders don't leave directly, so
      // `offerMove` stages that close for confirmation.
      if (draft.error !== undefined) showRefusal(context, draft);
      else if (!draft.closeAtMarket || context.sendsDirectly())
        void controller.armLocalTarget(draft, previous);
      else
        offerMove(
          context,
          { id, side: exitSide(position) },
          draft.price,
          controller.prepareManagement('close'),
        );
    },
  };
}
