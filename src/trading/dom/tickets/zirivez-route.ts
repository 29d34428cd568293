/*
 * Connects the ladder to a live broker account: the ticket's fields and buttons become requests to
 * the order desk, which does the sending. Each drawing takes a fresh view from the desk and
 * remembers which account and contract it showed; order clicks are dropped when the desk has since
 * moved to another. The same view feeds the context through which the ladder places and cancels
 * orders on its rows. The chart's preview is read from the ticket's fields, and only while the
 * ticket is shown.
 */
import { html, nothing, render } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { replayBalanceUSD } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { color, paint, paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import type { OrderPreview } from '../../chart-orders/types';
import type { GroupAction, GroupOrder } from '../../groups/types';
import { fromZirivezSide, type Side } from '../../sides';
import type { ZirivezOrder } from '../../types';
import { zirivezOrderPrice } from '../../zirivez/orders/wire';
import { accountRights, remainingSize, signedSize } from '../../zirivez/records';
import type { BrokerView, OrderTypeKey } from '../../zirivez/types';
import { type LadderRoute, routeRank } from '../types';
import { createPresets, drawMarketButtons, enable, isQuantity } from './ticket-parts';
import {
  maySendMarket,
  type OrderLine,
  openPnl,
  orderLines,
  ticketActions,
  ticketStatus,
} from './zirivez-texts';

/** The order desk as the ladder uses it: it checks, confirms, sends and tells the outcome. */
export interface ZirivezLadder {
  embedded: boolean;
  /**
   * Undefined when there is no account to trade; the ticket is then hidden and the ladder gets no
   * context.
   */
  get(): BrokerView | undefined;
  place(order: GroupOrder, event: Event): void;
  /**
   * A close names no order, and only a modification carries a price.
   */
  manage(
    action: 'modify' | 'cancel' | 'close',
    order: ZirivezOrder | undefined,
    price: number | undefined,
    event: Event,
  ): void;
  manageContract(action: GroupAction, event: Event): void;
  /** Nothing unless linked accounts trade together. */
  group(): { busy: boolean } | undefined;
  showTrades(): void;
}

/** What the ticket asks of the ladder around it. */
export interface TicketHost {
  draw(): void;
  closeDialog(): void;
  /** The chart shows the loss levels of the ticket's order. */
  previewChanged(): void;
}

/**
 * The field of the order that takes the ticket's price. Types absent here are sent without one,
 * and the price field is hidden for them.
 */
const priceKeys: Partial<Record<OrderTypeKey, string>> = {
  limit: 'limit',
  'stop-market': 'stop',
  trailing: 'trail',
};

const liveAccountNote = 'Compte réel : seuls les TP/SL actifs se modifient ici.';

/**
 * Both parts are needed: the same contract in another account, or another contract in the same
 * account, must count as a different ticket.
 */
const viewKey = (view: BrokerView) => `${view.account.id}:${view.contract.id}`;

/**
 * An empty field gives undefined instead of the NaN that `valueAsNumber` would return.
 */
const typedPrice = (field: HTMLInputElement) => (field.value ? field.valueAsNumber : undefined);

/** The ladder's way to the chart's VevozudU account, with its ticket and the order that this would place. */
export function createZirivezRoute(desk: ZirivezLadder, host: TicketHost) {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`dom-zirivez-${name}`)!;
  const [ticket, status, pnl, priceField, list] = [
    'ticket',
    'status',
    'open-pnl',
    'price-field',
    'orders',
  ].map(part);
  const [buyMarket, sellMarket, buy, sell] = ['buy-market', 'sell-market', 'buy', 'sell'].map(part);
  const [quantity, price] = ['quantity', 'price'].map(part<HTMLInputElement>);
  const typeField = part<HTMLSelectElement>('type');
  const actions = (['break-even', 'close', 'reverse', 'cancel-all', 'flatten'] as const).map(
    name => [name, part(name)] as const,
  );
  const type = () => typeField.value as OrderTypeKey;
  // Undefined while the ticket is hidden. Only `draw` writes it; the click guard and the preview
  // rely on it.
  let drawnKey: string | undefined;

  /** A click counts only for the account and the contract that the ticket shows. */
  const whileShown = (act: (event: Event) => void) => (event: Event) => {
    // The view is read again at the click, since the chart may have changed after the last
    // drawing. On a mismatch nothing is sent, but the redraw still brings the ticket up to date.
    const view = desk.get();
    if (view && viewKey(view) === drawnKey) act(event);
    host.draw();
  };
  const onClick = (button: HTMLElement, act: (event: Event) => void) =>
    button.addEventListener('click', whileShown(act));

  function place(side: Side, type: OrderTypeKey, at: number | undefined, event: Event): void {
    const key = priceKeys[type];
    // Selling with a stop-market at 99 adds `stop: 99`; a market order has no key, so nothing is
    // spread in and `at` is ignored.
    desk.place({ side, type, quantity: quantity.valueAsNumber, ...(key && { [key]: at }) }, event);
  }

  function changed(): void {
    host.draw();
    host.previewChanged();
  }

  const markPreset = createPresets(part('presets'), value => {
    // A value set from code fires no input event, so the change has to be announced by hand.
    quantity.value = value;
    changed();
  });
  quantity.addEventListener('input', changed);
  typeField.addEventListener('change', changed);
  // A typed price changes nothing else on the ticket, so only the chart's preview is told.
  price.addEventListener('input', host.previewChanged);
  onClick(buyMarket, event => place('buy', 'market', undefined, event));
  onClick(sellMarket, event => place('sell', 'market', undefined, event));
  onClick(buy, event => place('buy', type(), typedPrice(price), event));
  onClick(sell, event => place('sell', type(), typedPrice(price), event));
  // Closing goes through `manage` without an order, while the three actions below concern the
  // whole contract and go through `manageContract`.
  onClick(part('close'), event => desk.manage('close', undefined, undefined, event));
  for (const action of ['reverse', 'cancel-all', 'flatten'] as const)
    onClick(part(action), event => desk.manageContract(action, event));
  // Not tied to the view shown, as it sends no order.
  part('trades').addEventListener('click', () => {
    host.closeDialog();
    desk.showTrades();
  });

  function orderItem({ order, text, price, canModify, canCancel }: OrderLine) {
    const modify = whileShown(event => {
      // The price is read from the clicked order's own list item at the time of the click, so what
      // was typed is sent, not the price last drawn.
      const field = (event.target as Element).closest('li')!.querySelector('input')!;
      desk.manage('modify', order, typedPrice(field), event);
    });
    const cancel = whileShown(event => desk.manage('cancel', order, undefined, event));
    return html`<li><span>${text}</span>${
      price === undefined
        ? nothing
        : html`<input type="number" step="any" aria-label="Nouveau prix de l’ordre #${order.id}" .value=${String(price)} ?disabled=${!canModify}><button type="button" ?disabled=${!canModify} @click=${modify}>Modifier</button>`
    }<button type="button" aria-label="Annuler l’ordre #${order.id}" ?disabled=${!canCancel} @click=${cancel}>×</button></li>`;
  }

  /** Draws the ticket of a view, or hides it. */
  function draw(view: BrokerView | undefined): void {
    // Set before the list is rendered. As the key of `keyed`, it also makes another account or
    // contract rebuild the list, so a price typed for one can't stay in a field of the other.
    drawnKey = view && viewKey(view);
    paintHidden(ticket, !view);
    // Kept by order, so that a price being typed outlives the redraws.
    render(
      keyed(
        drawnKey,
        repeat(view ? orderLines(view) : [], line => line.order.id, orderItem),
      ),
      list,
    );
    // Comes after the rendering, so that a hidden ticket has also emptied its list.
    if (!view) return;
    paintText(status, ticketStatus(view));
    // Over the whole ticket: a disabled button can't say why it is.
    paintAttribute(ticket, 'title', accountRights(view.account) === 'protect' ? liveAccountNote : '');
    paintHidden(pnl, !view.position);
    const amount = openPnl(view, Date.now());
    paint(pnl, `PnL latent brut · ${replayBalanceUSD(amount)}`, color(amount));

    const size = quantity.valueAsNumber;
    // An empty quantity field reads as NaN, which `isQuantity` refuses, as it does 0 and 1.5.
    const canEnter = view.canSend && isQuantity(size);
    markPreset(size);
    const group = desk.group();
    drawMarketButtons(buyMarket, sellMarket, size, side => maySendMarket(view, { side, size, group }));
    // Joining the ask is offered only to sellers and joining the bid only to buyers, so each
    // button is off for the other side's type.
    enable(buy, canEnter && type() !== 'join-ask');
    enable(sell, canEnter && type() !== 'join-bid');
    paintHidden(priceField, !priceKeys[type()]);
    const allowed = ticketActions(view, group, desk.embedded);
    for (const [name, button] of actions) enable(button, allowed[name]);
  }

  const route: LadderRoute = {
    rank: routeRank.zirivez,
    context(market) {
      const { contract } = market;
      const isIbkrOnly =
        market.feedProvider === 'ibkr' && (contract?.secType === 'STK' || contract?.microRoot);
      // No context during a replay, even at time 0, nor for stocks and contracts with a
      // `microRoot` on that one feed: the ladder must not send these to this account.
      const view = market.replayTime !== undefined || isIbkrOnly ? undefined : desk.get();
      if (!view) return undefined;
      const { position, orders = [], canSend } = view;
      // A stale position, or one in another contract than the view's, is left out of the context,
      // while the orders are still listed.
      const isKnown = position && !view.stale && position.contractId === view.contract.id;
      return {
        key: viewKey(view),
        canPlace: canSend,
        orders: orders.map(order => ({
          id: order.id,
          side: fromZirivezSide(order.side),
          price: zirivezOrderPrice(order),
          quantity: Math.max(0, remainingSize(order)),
          canCancel: canSend,
        })),
        position: isKnown ? { average: position.averagePrice, quantity: signedSize(position) } : undefined,
        place,
        // The ladder hands back only an id, so the full order is found again among those of the
        // view that this context was built from.
        cancel: ({ id }, event) =>
          desk.manage(
            'cancel',
            orders.find(order => order.id === id),
            undefined,
            event,
          ),
      };
    },
    drawTicket: active => draw(active ? desk.get() : undefined),
  };

  return {
    route,
    /** The order that the ticket would place, while it is shown. */
    preview(): OrderPreview | undefined {
      // A hidden ticket would place nothing, so the chart gets no preview from fields that still
      // hold values.
      if (drawnKey === undefined) return undefined;
      // A trailing order also uses the price field, but its value is sent as `trail` and is left
      // out of the preview.
      const hasPrice = type() === 'limit' || type() === 'stop-market';
      return { quantity: quantity.valueAsNumber, price: hasPrice ? typedPrice(price) : undefined };
    },
  };
}
