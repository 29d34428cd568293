/*
 * Links the ladder to the chart's account at a relay, and paints the ticket under it. The ladder
 * asks context() for orders, position and actions, and calls drawTicket() to paint; both, like the
 * click handlers, read the desk's context anew. An order from a price or a button passes through
 * place(), which adds the quantity and hands it to placeIbkrDom. What lasts between draws is the
 * quantity's unit and the last share count. The ticket's elements must be in the page before
 * createRelayRoute runs, since it looks them up and wires them at once.
 */
import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { number } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { remainingOf } from '../../../trading/dangers/contract-holding';
import { paintMessage } from '../../../trading/desk/message-line';
import { signedMoney } from '../../../trading/desk/money';
import {
  createPresets,
  drawMarketButtons,
  enable,
  isQuantity,
  positionText,
} from '../../../trading/dom/tickets/ticket-parts';
import { type LadderRoute, routeRank } from '../../../trading/dom/types';
import { paintGroupNote } from '../../../trading/groups/group-note';
import { fromRelaySide } from '../../../trading/sides';
import { ibkrProtectedAddAdjustment } from '../../ibkr/protection/protected-add';
import { cancelIbkrDomOrder } from '../cancel-order';
import { ibkrChartPosition } from '../chart/position';
import { ibkrProtectionNotice, ibkrProtectionType, isAttached, parentIdOf, sideWord } from '../order-rules';
import { renderIbkrBreakEven, renderIbkrManualProtection } from '../protection/buttons';
import type { RelayDesk } from '../relay-desk';
import { scopeKey } from '../scope';
import { sentence } from '../sentence';
import type { BrokerChartContext, VenueOrder } from '../types';
import {
  isBareStockPosition,
  type LadderOrder,
  type LadderServices,
  manageStock,
  placeIbkrDom,
} from './place';

const entryKinds: Record<string, string> = { LMT: 'Limite', STP: 'Stop Market' };

function holdingText(context: BrokerChartContext, last: number | undefined): string | false {
  const position = ibkrChartPosition(context, last);
  // An empty position is only called empty when the scope is known and no access message stands;
  // otherwise the account may simply not have been read.
  if (!position) return context.scope !== undefined && !context.access && 'Aucune position active';
  const { source, quantity, average, mark, openNet, isOld } = position;
  const isIbkr = source === 'ibkr';
  // Without a result, only an IBKR position that lacks a mark says it is waiting for a quote; in
  // the other cases the part is left out as false.
  const result =
    openNet === undefined
      ? isIbkr && mark === undefined && 'Cours IBKR en attente'
      : `${isIbkr ? 'PnL latent estimé' : 'Open PnL estimé'} ${signedMoney(openNet)}`;
  return sentence(positionText(quantity, average), isOld && 'non actualisée', result);
}

/** The ticket's line on the account and its position. */
function accountLine(
  context: BrokerChartContext,
  shown: { name?: string; last?: number; groupSize: number },
): string {
  const { label, scope, equity, access, orderUnavailable } = context;
  return sentence(
    // The line is short: what keeps orders back must not be cut off.
    orderUnavailable ?? access,
    label,
    scope?.contract.symbol ?? shown.name,
    holdingText(context, shown.last),
    shown.groupSize > 0 && scope && `Multi-comptes · ${shown.groupSize}`,
    equity && 'Aperçu et confirmation dans le ticket IBKR.',
  );
}

/**
 * The first match wins, so an attached order is named by its parent even if it also counts as
 * protection. A LMT with an entry bracket reads "Limite protégé", a type outside entryKinds reads
 * "Market protégé", and a plain LMT stays "LMT".
 */
function typeText(order: VenueOrder, attached: boolean): string {
  if (attached) return `${ibkrProtectionType(order)} attaché à #${parentIdOf(order)}`;
  if (order.protection) return ibkrProtectionType(order);
  return order.protectedLimit || order.entryBracket
    ? `${entryKinds[order.type] ?? 'Market'} protégé`
    : order.type;
}

/** An order in the ticket's list. */
function orderText({ orders, provider }: BrokerChartContext, order: VenueOrder): string {
  const attached = isAttached(order, orders);
  // A price that is missing or not finite drops the whole " @ …" part.
  const price = Number.isFinite(order.displayPrice) ? ` @ ${number(order.displayPrice)}` : '';
  return sentence(
    `#${order.id}`,
    `${sideWord(order)} ${remainingOf(order)}`,
    typeText(order, attached) + price,
    order.amendError || order.status,
    provider === 'IBKR' && !attached && ibkrProtectionNotice(order),
    order.orderError,
    order.orderWarning,
    order.whyHeld,
  );
}

/**
 * Runs only when the context is neither a stock nor able to send. The most specific reason comes
 * first; the general texts are for when the context gives none.
 */
function unavailable({ provider, id, orderUnavailable, access }: BrokerChartContext): string | undefined {
  if (orderUnavailable) return orderUnavailable;
  if (provider === 'Rithmic') return access || 'Synchronisation Rithmic…';
  return id
    ? 'Attends la vérification du compte et de l’instrument dans TWS.'
    : 'Sélectionne un compte IBKR pour placer un ordre.';
}

/** The ticket's quantity: the contracts of the chart's bar, or shares. The two are never mixed. */
function createLadderQuantity(redraw: () => void) {
  const field = $<HTMLInputElement>('dom-ibkr-quantity')!;
  const contracts = $<HTMLInputElement>('ibkr-chart-quantity')!;
  // Shares are remembered here, contracts in the bar's own field. With 2 contracts, a switch to a
  // stock shows 1; type 50, go back and 2 returns, and the next stock shows 50.
  let shares = '1';
  let usesShares = false;

  function typed(): void {
    // Setting a value from code fires no input event, so writing to the bar's field doesn't come
    // back through its listener.
    if (usesShares) shares = field.value;
    else contracts.value = field.value;
    redraw();
  }
  const markPreset = createPresets($('dom-ibkr-presets')!, quantity => {
    // For the same reason a preset must call typed() itself, or the number would neither be stored
    // nor redrawn.
    field.value = quantity;
    typed();
  });
  field.addEventListener('input', typed);
  contracts.addEventListener('input', () => {
    // While the field counts shares, a change in the bar must not overwrite them; the next switch
    // to contracts picks it up.
    if (!usesShares) field.value = contracts.value;
    redraw();
  });

  return {
    field,
    /** Switches to the instrument's kind, and gives the quantity. */
    show(equity: boolean): number {
      // Only a change of kind replaces the text, so a redraw leaves alone what is being typed. The
      // comparison has to come before usesShares is updated.
      if (equity !== usesShares) field.value = equity ? shares : contracts.value;
      usesShares = equity;
      for (const name of ['aria-label', 'title'])
        paintAttribute(field, name, equity ? 'Actions ou parts' : 'Quantité libre');
      markPreset(field.valueAsNumber);
      // An empty field gives NaN here, which place() puts to isQuantity before it sends anything.
      return field.valueAsNumber;
    },
  };
}

function possibleActions(context: BrokerChartContext, grouped: boolean) {
  // In a group the other accounts may hold something that this one doesn't show, so nothing is
  // disabled on its account. A stock is handled for the chart's account alone.
  if (grouped && !context.equity) return { reverse: true, cancel: true, flat: true };
  const hasOwn = context.orders.some(({ owned }) => owned);
  // A stock needs a whole, non-zero position with no orders beside it, since manageStock refuses
  // anything else; for other instruments a non-zero quantity is enough.
  const isHeld = context.equity ? isBareStockPosition(context) : Boolean(context.position?.quantity);
  return {
    reverse: context.canSend && isHeld,
    cancel: context.canCancel && hasOwn,
    // An account that can't be read may still hold something.
    flat: context.canClose && (isHeld || (!context.equity && (hasOwn || !context.canSend))),
  };
}

/** The ladder's way to the chart's account at a relay, and the ticket under it. */
export function createRelayRoute(desk: RelayDesk, services: LadderServices): LadderRoute {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`dom-ibkr-${name}`)!;
  const section = part('ticket');
  const direct = part<HTMLInputElement>('direct');
  const barDirect = $<HTMLInputElement>('ibkr-direct')!;
  const quantity = createLadderQuantity(services.redraw);

  /** A price or a market button can place an order; a stock's is only prepared, also without an account. */
  const canPlace = ({ equity, canSend }: BrokerChartContext) => !desk.busy() && Boolean(equity || canSend);
  // An order whose cancel is already pending gets no second request.
  const canCancel = ({ canCancel }: BrokerChartContext, { owned, status }: VenueOrder) =>
    Boolean(owned) && canCancel && status !== 'PendingCancel';

  function place(order: Omit<LadderOrder, 'quantity'>): void {
    // The instrument may have changed since the last draw, so the unit is settled again before the
    // size is read.
    const size = quantity.show(Boolean(desk.context()?.equity));
    if (isQuantity(size)) placeIbkrDom(desk, services, { ...order, quantity: size });
    else quantity.field.reportValidity();
  }

  // Takes an id, not an order: the order is looked up in the present list, and one that has gone
  // since the draw is left alone.
  function cancel(id: VenueOrder['id']): void {
    const context = desk.context();
    const order = context?.orders.find(order => order.id === id);
    if (context && order) void cancelIbkrDomOrder(desk, context, order);
  }

  const orderItem = (context: BrokerChartContext) => (order: VenueOrder) => {
    const label = `Annuler l’ordre ${context.provider} #${order.id}`;
    const isEnabled = canCancel(context, order);
    // Foreign and attached orders get no cross at all. One that merely can't be cancelled now
    // keeps a disabled cross, so its row doesn't change shape.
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
    enable(part('cancel'), possible.cancel);
    // Closing isn't held back by desk.busy(), unlike reversing: it stays available while another
    // operation runs.
    enable(part('flat'), possible.flat);
    // A message on the protected add takes precedence over the button's note, and an empty text
    // replaces the one of the last draw.
    const note = renderIbkrManualProtection(desk, 'dom-ibkr-protect');
    paintMessage(part('protect-status'), {
      text: ibkrProtectedAddAdjustment(context)?.message ?? note ?? '',
    });
    paintMessage(part('break-even-status'), {
      text: renderIbkrBreakEven(desk, 'dom-ibkr-break-even') ?? '',
    });
  }

  for (const side of ['buy', 'sell'] as const)
    part(side).addEventListener('click', () => place({ side, type: 'market' }));
  for (const action of ['cancel', 'flat', 'reverse'] as const)
    part(action).addEventListener('click', () => {
      const context = desk.context();
      if (context?.equity) void manageStock(desk, context, action);
      else services.manage(action);
    });
  // The bar's checkbox holds the setting and this one mirrors it. Setting `checked` from code
  // fires no event, so the change is dispatched by hand for the bar's listeners.
  direct.addEventListener('change', () => {
    barDirect.checked = direct.checked;
    barDirect.dispatchEvent(new Event('change'));
  });

  return {
    rank: routeRank.relay,
    context(market) {
      // The desk's context belongs to the chart's market, so for another market object the ladder
      // gets undefined.
      const context = market === services.market() ? desk.context() : undefined;
      if (!context) return undefined;
      const { scope, position, orders } = context;
      // Attached orders are left out of the ladder's rows, though the ticket's list still shows
      // them. Without a scope, provider and account id stand in for the key.
      return {
        key: scope ? scopeKey(scope) : `${context.provider} ${context.id}`,
        canPlace: canPlace(context),
        unavailable: context.equity || context.canSend ? undefined : unavailable(context),
        sellMark: market.contract?.secType === 'STK' || market.contract?.microRoot ? '−' : undefined,
        orders: orders
          .filter(order => !isAttached(order, orders))
          .map(order => ({
            id: order.id,
            side: fromRelaySide(order.side),
            price: order.displayPrice,
            quantity: remainingOf(order),
            canCancel: canCancel(context, order),
            external: !order.owned,
          })),
        position: position && { average: position.entryPrice, quantity: position.quantity },
        place: (side, type, price) => place({ side, type, price }),
        cancel: ({ id }) => cancel(id),
      };
    },
    drawTicket(active, last): void {
      const context = active ? desk.context() : undefined;
      paintHidden(section, !context);
      if (!context) return;
      const equity = Boolean(context.equity);
      const name = services.market()?.contract?.name;
      // A stock is never sent to a group, so its list is emptied here; that also drops the group
      // note and the exception for the market buttons below.
      const linked = equity ? [] : services.linked();
      paintText(part('position'), accountLine(context, { name, last, groupSize: linked.length }));
      paintGroupNote(part('accounts'), linked);
      // A stock always goes through the ticket, so the box shows unchecked without touching the
      // bar's setting.
      direct.checked = barDirect.checked && !equity;
      enable(direct, !equity && context.id && !barDirect.disabled);
      // With linked accounts the market buttons don't depend on this account's state, in line with
      // placeIbkrDom, which routes such an order before it looks at canSend.
      drawMarketButtons(
        part('buy'),
        part('sell'),
        quantity.show(equity),
        () => linked.length > 0 || canPlace(context),
      );
      drawActions(context);
      // Kept by order: a button that is being pressed never comes to stand for another one. What was placed in TWS has no
      // button, and may share its id.
      const keyOf = ({ owned, id }: VenueOrder, place: number) => (owned ? id : `foreign ${place}`);
      // Own order 1, a foreign one and own order 2 get the keys 1, "foreign 1" and 2. When order 1
      // goes, the foreign row becomes "foreign 0", while order 2 keeps its key and its element.
      render(repeat(context.orders, keyOf, orderItem(context)), part('orders'));
    },
  };
}
