/*
 * Builds the relay's ticket under the ladder and returns what its owner needs: draw() to paint it,
 * and place() and cancel() for the ladder's own prices and orders. The caller hands draw() a
 * context, while clicks read the desk's present one, so an action never runs on what was drawn
 * earlier. Quantity, wording and sending live in the neighbouring modules; this one decides which
 * buttons are enabled and wires them. Creation looks up the elements and adds the listeners, so it
 * belongs after the markup is in the page, once per page.
 */
import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $ } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import { paintMessage } from '../../../trading/desk/message-line';
import { drawMarketButtons, enable, isQuantity } from '../../../trading/dom/tickets/ticket-parts';
import { paintGroupNote } from '../../../trading/groups/group-note';
import { ibkrProtectedAddAdjustment } from '../../ibkr/protection/protected-add';
import { cancelIbkrDomOrder } from '../cancel-order';
import { isAttached } from '../order-rules';
import { renderIbkrBreakEven, renderIbkrManualProtection } from '../protection/buttons';
import { pauseOf, type RelayDesk } from '../relay-desk';
import type { BrokerChartContext, VenueOrder } from '../types';
import {
  isBareStockPosition,
  type LadderOrder,
  type LadderServices,
  manageStock,
  placeIbkrDom,
} from './place';
import { createLadderQuantity } from './quantity';
import { accountLine, orderText } from './texts';

/** A price or a market button can place an order; a stock's is only prepared, also without an account. */
export const canPlace = (desk: RelayDesk, context: BrokerChartContext): boolean =>
  !desk.busy() && Boolean(context.equity || context.canSend);

/** The ladder may cancel this order. */
export const canCancel = (desk: RelayDesk, context: BrokerChartContext, order: VenueOrder): boolean =>
  Boolean(order.owned) && context.canCancel && !desk.exiting() && order.status !== 'PendingCancel';

/**
 * Says what the account's state allows; drawActions() then adds the limits of the moment, such as
 * an operation or an exit under way.
 */
function possibleActions(context: BrokerChartContext, grouped: boolean) {
  if (grouped && !context.equity) return { reverse: true, cancel: true, flat: true };
  const hasOwn = context.orders.some(({ owned }) => owned);
  const isHeld = context.equity ? isBareStockPosition(context) : Boolean(context.position?.quantity);
  // An account with canClose, no position and one own order can't be reversed, yet it can be
  // flattened. A stock in that state can't, as its close is a ticket for a position.
  return {
    reverse: context.canSend && isHeld,
    cancel: context.canCancel && hasOwn,
    // An account that can't be read may still hold something.
    flat: context.canClose && (isHeld || (!context.equity && (hasOwn || !context.canSend))),
  };
}

/** The ladder's ticket for an account of IBKR or Rithmic. */
export function createRelayTicket(desk: RelayDesk, services: LadderServices) {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`dom-ibkr-${name}`)!;
  const section = part('ticket');
  const direct = part<HTMLInputElement>('direct');
  const barDirect = $<HTMLInputElement>('ibkr-direct')!;
  const quantity = createLadderQuantity(services.redraw);

  function place(order: Omit<LadderOrder, 'quantity'>): void {
    // Called for its effect as well as its result: the field takes on the unit of the present
    // instrument before the size is judged. A bad size shows the browser's own message and sends
    // nothing.
    const size = quantity.show(Boolean(desk.context()?.equity));
    if (isQuantity(size)) placeIbkrDom(desk, services, { ...order, quantity: size });
    else quantity.field.reportValidity();
  }

  function cancel(id: VenueOrder['id']): void {
    const context = desk.context();
    // The row's order may have filled or changed since it was drawn, so only its id is trusted to
    // find the current one.
    const order = context?.orders.find(order => order.id === id);
    if (context && order) void cancelIbkrDomOrder(desk, context, order);
  }

  const orderItem = (context: BrokerChartContext) => (order: VenueOrder) => {
    const label = `Annuler l’ordre ${context.provider} #${order.id}`;
    // Each row is judged with the context of this draw; an exit under way disables its cross but
    // leaves it in place.
    const isEnabled = canCancel(desk, context, order);
    return html`<li><span>${orderText(context, order)}</span>${
      order.owned && !isAttached(order, context.orders)
        ? html`<button type="button" aria-label=${label} ?disabled=${!isEnabled} @click=${() => cancel(order.id)}>×</button>`
        : nothing
    }</li>`;
  };

  function drawActions(context: BrokerChartContext): void {
    const possible = possibleActions(context, desk.grouped());
    paintText(part('reverse'), context.equity ? 'Inverser via le ticket' : 'Inverser');
    paintText(part('flat'), context.equity ? 'Fermer via le ticket' : 'Tout liquider');
    enable(part('reverse'), possible.reverse && !desk.busy());
    // Cancelling stops during an exit, while the flat button below depends on neither busy() nor
    // exiting().
    enable(part('cancel'), possible.cancel && !desk.exiting());
    enable(part('flat'), possible.flat);
    // Read once and shared, so that both protection controls are drawn from the same answer.
    const pause = pauseOf(desk);
    const note = renderIbkrManualProtection(desk, 'dom-ibkr-protect', context, pause);
    paintMessage(part('protect-status'), {
      text: ibkrProtectedAddAdjustment(context)?.message ?? note ?? '',
    });
    paintMessage(part('break-even-status'), {
      text: renderIbkrBreakEven(desk, 'dom-ibkr-break-even', context, pause) ?? '',
    });
  }

  for (const side of ['buy', 'sell'] as const)
    part(side).addEventListener('click', () => place({ side, type: 'market' }));
  for (const action of ['cancel', 'flat', 'reverse'] as const)
    part(action).addEventListener('click', () => {
      // With no context the press still goes to services.manage; only a stock is handled here.
      const context = desk.context();
      if (context?.equity) void manageStock(desk, context, action);
      else services.manage(action);
    });
  direct.addEventListener('change', () => {
    barDirect.checked = direct.checked;
    // The bar's listeners hear of a change only through this event, as setting `checked` from code
    // is silent.
    barDirect.dispatchEvent(new Event('change'));
  });

  return {
    place,
    cancel,
    draw(context: BrokerChartContext | undefined, last: number | undefined): void {
      paintHidden(section, !context);
      // Without a context the section is hidden and its old content stays, out of sight, until the
      // next full draw.
      if (!context) return;
      const equity = Boolean(context.equity);
      const name = services.market()?.contract?.name;
      const linked = equity ? [] : services.linked();
      paintText(part('position'), accountLine(context, { name, last, groupSize: linked.length }));
      paintGroupNote(part('accounts'), linked);
      // Copied from the bar at each draw, so a change made there shows here too.
      direct.checked = barDirect.checked && !equity;
      enable(direct, !equity && context.id && !barDirect.disabled);
      drawMarketButtons(
        part('buy'),
        part('sell'),
        quantity.show(equity),
        () => linked.length > 0 || canPlace(desk, context),
      );
      drawActions(context);
      // Kept by order: a button that is being pressed never comes to stand for another one. What was placed in TWS has no
      // button, and may share its id.
      const keyOf = ({ owned, id }: VenueOrder, place: number) => (owned ? id : `foreign ${place}`);
      // Foreign orders are keyed by place because repeat needs unique keys: two of them with id 0
      // at places 0 and 3 become "foreign 0" and "foreign 3".
      render(repeat(context.orders, keyOf, orderItem(context)), part('orders'));
    },
  };
}
