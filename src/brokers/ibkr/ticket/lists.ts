/*
 * Paints one account's balances, positions and orders from a relay snapshot into three elements of
 * the ticket. It keeps no state between calls, and a click on a cancel button goes back to the
 * caller with the order of that row.
 */
import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { holdingsOf } from '../account/holdings';
import { printable } from '../orders/post';
import type { IbkrRelaySnapshot, RelayOrder } from '../snapshot';

const balances = {
  NetLiquidation: 'Valeur nette',
  AvailableFunds: 'Fonds disponibles',
  InitMarginReq: 'Marge initiale',
  MaintMarginReq: 'Marge de maintien',
};

const pastCancelling = ['Filled', 'Cancelled', 'PendingCancel', 'ApiCancelled'];

/** Writes an account's balances, positions and orders. Without `mayCancel` the buttons are disabled. */
export function renderAccountLists(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  mayCancel: boolean,
  cancel: (order: RelayOrder) => void,
): void {
  // An account without a summary gets an empty balance line, and a tag that the summary lacks is
  // left out.
  const summary = snapshot?.summary?.[account] ?? {};
  const amounts = Object.entries(balances)
    .filter(([tag]) => summary[tag])
    .map(([tag, name]) => `${name} ${printable(summary[tag].value)} ${summary[tag].currency}`);
  paintText($('ibkr-ticket-balance')!, amounts.join(' · '));

  const positions = holdingsOf(snapshot, account).positions.map(
    ({ symbol, quantity, average }) =>
      html`<li>${symbol} · ${quantity} · coût moyen ${printable(average)}</li>`,
  );
  render(positions, $('ibkr-ticket-positions')!);

  function orderRow(order: RelayOrder) {
    const { id, symbol, side, quantity, status, owned } = order;
    const button = html`<button type="button" ?disabled=${!mayCancel} @click=${() => cancel(order)}>Annuler</button>`;
    return html`<li><span>#${id} · ${symbol} · ${side} ${quantity} · ${status}</span>${
      owned && !pastCancelling.includes(status) ? button : nothing
    }</li>`;
  }
  // `filter` returns a new array, so `reverse` can put the last rows first without reordering the
  // snapshot itself.
  const orders = snapshot?.orders?.filter(row => row.account === account && !row.preview).reverse() ?? [];
  // Keyed by order id, so that a row keeps its own DOM nodes when a new order pushes it down.
  render(
    repeat(orders, ({ id }) => id, orderRow),
    $('ibkr-ticket-orders')!,
  );
}
