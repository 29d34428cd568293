/*
 * Renders an account snapshot as list items for lit-html, once for its positions and once for its
 * working orders. Both go through the same gates before any row: no snapshot yet, list not ready,
 * list empty. The order matters, as a list that couldn't be read must not look like an account
 * with nothing open.
 */
import { html } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { decimal, missing } from '../../../shell/formats';
import type { RithmicOrder } from '../rows';
import type { RithmicSnapshot } from '../trading/state';

/**
 * The relay's codes start at 1, so side 3 reads index 2, 'Vente à découvert'.
 */
const sides = ['Achat', 'Vente', 'Vente à découvert'];
const types = ['Limite', 'Marché', 'Stop limite', 'Stop marché'];
const twoDecimals = decimal({ maximumFractionDigits: 2 });
/**
 * A missing, zero or negative price gives undefined, and each caller decides what stands in its
 * place.
 */
const price = (value = 0) => (value > 0 ? twoDecimals(value) : undefined);
const line = (text: string) => html`<li>${text}</li>`;

/** The positions of an account; without a snapshot they are being read. */
export function positionLines(snapshot: RithmicSnapshot | undefined) {
  if (!snapshot) return line('Chargement…');
  if (snapshot.error) return line(snapshot.unreachable ? 'Relais Rithmic inaccessible.' : snapshot.error);
  if (!snapshot.positionsReady) return line('Positions indisponibles.');
  if (!snapshot.positions.length) return line('Aucune position ouverte.');
  return snapshot.positions.map(({ symbol, quantity, entryPrice }) =>
    line(
      `${symbol} · ${quantity > 0 ? 'Long' : 'Short'} ${Math.abs(quantity)} · ${price(entryPrice) ?? missing}`,
    ),
  );
}

function orderText({ row, displayPrice }: RithmicOrder): string {
  const type = row.trail ? 'Stop suiveur' : types[(row.type ?? 0) - 1];
  const left = row.remaining === undefined ? '' : `${row.remaining} restant(s)`;
  // Unknown codes and absent values drop out together with their separator: a market order without
  // a price ends after its remaining quantity.
  return [row.symbol, sides[row.side - 1], type, left, price(displayPrice)].filter(Boolean).join(' · ');
}

/** The working orders of an account, with a button each where they can be cancelled. */
export function orderLines(
  snapshot: RithmicSnapshot | undefined,
  busy: boolean,
  cancel?: (id: string) => void,
) {
  if (!snapshot) return line('Chargement…');
  if (!snapshot.ordersReady) return line('Ordres indisponibles.');
  if (!snapshot.orders.length) return line('Aucun ordre ouvert.');
  // Without `cancel` this gives undefined, which renders no button.
  const button = ({ id, status }: RithmicOrder) =>
    cancel &&
    html`<button type="button" ?disabled=${busy || status === 'PendingCancel'} @click=${() => cancel(id)}>Annuler l’ordre</button>`;
  // Keyed by id, so a row keeps its own elements and button when an order above it goes.
  return repeat(
    snapshot.orders,
    ({ id }) => id,
    order => html`<li><span>${orderText(order)}</span>${button(order)}</li>`,
  );
}
