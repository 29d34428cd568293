import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { number, quoteDateTime } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { replayOrderIsPending, replayOrderLabel } from '../../../trading/simulated/orders';
import type { ReplayOrder } from '../../../trading/simulated/types';
import { sideAndSize, waitingText } from '../messages';
import {
  cancelPendingReplayOrder,
  changeReplayOrderPrice,
  editableLabel,
  editablePrice,
  moveSummary,
} from '../order-edits';
import type { TicketHost } from '../tickets';

function stateText(order: ReplayOrder): string {
  const { fill } = order;
  if (fill) return `Exécuté à ${number(fill.price)} · ${quoteDateTime(fill.time)} NY`;
  return replayOrderIsPending(order) ? waitingText(order) : 'Annulé';
}

function priceEditor(host: TicketHost, order: ReplayOrder) {
  const working = editablePrice(order);
  if (working === undefined) return nothing;
  function apply({ currentTarget }: Event): void {
    const price = (currentTarget as Element).parentElement!.querySelector('input')!.valueAsNumber;
    const change = () => changeReplayOrderPrice(host, order, price);
    if (host.sendsDirectly() || !Number.isFinite(price)) change();
    else host.confirm(moveSummary(order, price), change);
  }
  return html`<input type="number" step="any" inputmode="decimal" .value=${String(working)}
      aria-label="Nouveau prix ${editableLabel(order)} #${order.id}"
      @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && apply(event)}>
    <button type="button" @click=${apply}>Modifier</button>`;
}

function row(host: TicketHost, order: ReplayOrder) {
  const text = [
    `#${order.id}`,
    sideAndSize(order),
    order.reason ?? replayOrderLabel(order),
    stateText(order),
  ];
  const cancel = html`<button type="button" @click=${() => cancelPendingReplayOrder(host, order)}>Annuler</button>`;
  return html`<li><span>${text.join(' · ')}</span>${priceEditor(host, order)}${replayOrderIsPending(order) ? cancel : nothing}</li>`;
}

/** The simulated orders, the newest first. Gives what draws them; a closed list is only counted. */
export function createOrderList(host: TicketHost): () => void {
  const fold = $<HTMLDetailsElement>('replay-order-history')!;
  const [count, list] = [$('replay-order-count')!, $('replay-order-list')!];

  function renderReplayOrders(): void {
    const orders = host.running()?.orders ?? [];
    const pending = orders.filter(replayOrderIsPending).length;
    paintText(count, `(${orders.length}${pending ? ` · ${pending} en attente` : ''})`);
    render(
      repeat(
        fold.open ? orders.toReversed() : [],
        ({ id }) => id,
        order => row(host, order),
      ),
      list,
    );
  }

  fold.addEventListener('toggle', renderReplayOrders);
  return renderReplayOrders;
}
