/*
 * Draws the lists and tables of a statistics dialog from figures that are already computed. The
 * functions build lit-html templates from their arguments and render them into containers of the
 * dialog, keeping nothing themselves between calls. Presses go back to the caller through
 * callbacks, which receive the key of a day or the closing itself.
 */
import { html, nothing, render } from 'lit-html';
import { missing } from '../../../shell/formats';
import { color, paint, paintText } from '../../../shell/paint';
import { cellParts } from '../cell-parts';
import { type CalendarDay, dayNet } from '../figures/calendar';
import { tradeCells } from '../figures/cells';
import type { DurationBin } from '../figures/duration-bins';
import { amount, percent } from '../figures/formats';
import { resultOf } from '../figures/result';
import type { MetricTile } from '../figures/tiles';
import type { Closing, TradeUnit } from '../types';
import type { Parts } from './parts';
import type { TradeSelection } from './selection';

/** Writes figures into a list of terms. */
export function drawTiles(list: HTMLElement, tiles: readonly MetricTile[]): void {
  // The note is optional: without it the card loses its `noted` class, and `nothing` leaves out
  // the second `dd`.
  const blocks = tiles.map(
    ([label, value, tone, note]) => html`<div class=${note ? 'card noted' : 'card'}>
      <dt>${label}</dt><dd class=${color(tone)}>${value}</dd>${note ? html`<dd class="detail">${note}</dd>` : nothing}
    </div>`,
  );
  render(blocks, list);
}

/** Draws the number of closings and the share of wins for each class of held time. */
export function drawDuration(part: Parts, bins: readonly DurationBin[]): void {
  // The floor of 1 keeps the division defined when every bin is empty. The largest bin fills its
  // track: counts of 2, 8 and 4 give widths of 25 %, 100 % and 50 %.
  const scale = Math.max(1, ...bins.map(({ count }) => count));
  // As a property: the page's rules refuse styles in the markup.
  const row = (label: string, share: number, value: string | number) => html`<li class="replay-duration-row">
    <span>${label}</span>
    <span class="replay-duration-track" aria-hidden="true"><span .style=${`width: ${100 * share}%`}></span></span>
    <b>${value}</b>
  </li>`;
  const counts = bins.map(({ label, count }) => row(label, count / scale, count));
  // For an empty bin `count &&` makes the share 0, so the style never gets NaN from 0 / 0; the
  // text still comes from `percent` of that quotient. With 3 wins out of 4 the bar is 75 % wide.
  const rates = bins.map(({ label, count, wins }) =>
    row(label, count && wins / count, percent(wins / count)),
  );
  render(counts, part('duration-count'));
  render(rates, part('duration-win'));
}

/** In a narrow cell the currency goes under its amount. */
const breakable = (text: string) => text.replace(/\sUSD$/, ' USD');

/** Draws the month; a day with closings is a button. */
export function drawCalendar(
  part: Parts,
  { month, unit, day: chosen, known }: TradeSelection,
  onDay: (day: string) => void,
): void {
  // Until the history has been read, `amount` gets undefined instead of the net, so that an unread
  // day is not passed off as a sum.
  const result = (net: number) => amount(known ? net : undefined, unit);
  const cell = ({ day, key, net, count }: CalendarDay) =>
    count
      ? html`<td><button type="button" class=${color(net)} aria-pressed=${key === chosen} @click=${() => onDay(key)}>
          <span>${day}</span> <b>${breakable(result(net))}</b> <small>${count} clôture(s)</small>
        </button></td>`
      : html`<td>${day ?? missing}</td>`;
  // One more cell after the weekdays holds the total of the week, which follows the same rule for
  // an unread history as the days do.
  const weeks = month.weeks.map(({ weekdays, net, count }) => {
    const total = known ? `${result(net)} · ${count} clôt.` : missing;
    return html`<tr>${weekdays.map(cell)}<td class=${color(net)}>${total}</td></tr>`;
  });
  render(weeks, part('calendar'));
  paintText(part('month'), month.label);
  paint(part('month-total'), `PnL mensuel · ${result(month.total)}`, color(month.total));
}

/** Writes one row a trading day. */
export function drawDays(body: HTMLElement, { sessions, unit }: TradeSelection): void {
  // The last cell takes its text and its colour from the same `dayNet`, so the two cannot
  // disagree.
  const rows = sessions.map(
    ([day, row]) => html`<tr>
      <td>${day}</td><td>${row.count}</td><td>${amount(row.long, unit)}</td><td>${amount(row.short, unit)}</td>
      <td class=${color(dayNet(row))}>${amount(dayNet(row), unit)}</td>
    </tr>`,
  );
  render(rows, body);
}

/** Writes one row a closing; a click on it opens the closing's journal. */
export function drawClosings<Row extends Closing>(
  body: HTMLElement,
  closings: readonly Row[],
  unit: TradeUnit,
  onOpen: (closing: Row) => void,
): void {
  const rows = closings.map(closing => {
    // The order of `tradeCells` matters: its first text becomes the button, and `pop` takes the
    // last one off for the coloured cell, which leaves the columns between them in `cells`. A
    // column added at either end there would land in one of these two places.
    const [id, ...cells] = tradeCells(closing, unit);
    const result = cells.pop();
    // The listener is on the row alone. A press on the button inside, also from the keyboard,
    // bubbles up to it and opens the journal once.
    return html`<tr class="trade-journal-row" @click=${() => onOpen(closing)}>
      <td><button type="button" class="trade-journal-link" aria-haspopup="dialog"
        aria-label=${`Ouvrir le journal de la clôture ${id}`}>${id}</button></td>
      ${cells.map(text => html`<td>${cellParts(text)}</td>`)}
      <td class=${color(resultOf(closing))}>${result}</td>
    </tr>`;
  });
  render(rows, body);
}
