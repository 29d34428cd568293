/*
 * Shows the order journal: it fetches the orders of the connected accounts for a range of dates,
 * adds the kept ones, and filters, sorts and pages them. `refresh` replaces the fetched orders and
 * `draw` shows what is held; `draw` itself calls `refresh` when it meets an account that hasn't
 * been asked about. The two share the fetched rows, the accounts asked, the running request and
 * the page. Dates and account lead to a new request, while the other filters work on the rows at
 * hand.
 */
import { html, render } from 'lit-html';
import { calendarDay, dateText, inNewYork, newYorkDate } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import { decimal, quoteDateTime } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { offerChoices } from '../../shell/offer-choices';
import { paintText } from '../../shell/paint';
import { clamp } from '../../shell/values/clamp';
import {
  type FetchedOrders,
  fetchOrders,
  journalAccounts,
  type OrderJournalRow,
  type OrderSources,
} from './fetch-orders';

/** The filter bar as the trader set it; an empty field lets everything pass. */
interface OrderFilter {
  /** New York dates, written YYYY-MM-DD. */
  from: string;
  to: string;
  account: string;
  type: string;
  status: string;
  side: string;
  contract: string;
}

/** From New York midnight of the first date to that after the last one. */
export function period({ from, to }: Pick<OrderFilter, 'from' | 'to'>): Span | undefined {
  // An empty or malformed date parses to NaN, and the comparison below then fails just as for a
  // reversed range, so both give no period. The same date twice gives one whole day. The extra day
  // is added before the conversion to New York time, so the end stays a midnight when the clocks
  // change.
  const [first, last] = [from, to].map(date => Date.parse(`${date}T00:00Z`));
  return first <= last ? { start: inNewYork(first, 0), end: inNewYork(last + calendarDay, 0) } : undefined;
}

/** The orders of connected accounts that pass the filter, newest first. */
export function selectOrders(
  rows: readonly OrderJournalRow[],
  filter: OrderFilter,
  accounts: readonly { key: string }[],
): OrderJournalRow[] {
  const range = period(filter);
  if (!range) return [];
  const contract = filter.contract.trim().toUpperCase();
  // Only the fields that are set are compared. An empty contract needs no such care, since any
  // symbol includes the empty string.
  const exact = (['account', 'type', 'status', 'side'] as const).filter(field => filter[field]);
  // `filter` makes a new array, so the sort leaves the caller's rows as they were. The end of the
  // period is excluded. At equal times the higher number comes first, compared as a number, so 12
  // stands before 9; numbers that can't be read give NaN, and the final 0 keeps their order.
  return rows
    .filter(
      row =>
        row.time >= range.start &&
        row.time < range.end &&
        accounts.some(({ key }) => key === row.account) &&
        exact.every(field => row[field] === filter[field]) &&
        row.symbol.toUpperCase().includes(contract),
    )
    .sort((a, b) => b.time - a.time || Number(b.number) - Number(a.number) || 0);
}

const pageSize = 150;
const figure = decimal({ maximumFractionDigits: 6 });
const priceText = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 6 });
/**
 * One shared object for "nothing fetched"; it is replaced as a whole and must not be changed in
 * place.
 */
const nothing: FetchedOrders = { rows: [], failures: '' };

function orderLine(row: OrderJournalRow, account: string | undefined) {
  // The relays write 0 for a price that an order doesn't have.
  const [price, execution] = [row.price, row.execution].map(value => priceText(value || undefined));
  return html`<tr>
    <td>${row.estimated ? '≈ ' : ''}${quoteDateTime(row.time)}</td><td>${account}</td><td>${row.symbol}</td>
    <td>#${row.number}</td><td>${row.type}</td><td>${row.side}</td>
    <td>${figure(row.filled)} / ${figure(row.quantity)}</td><td>${price}</td><td>${execution}</td>
    <td>${row.status}</td>
  </tr>`;
}

/** The dialog "Journal des ordres", over the fetched orders and those that were kept. */
export function setupOrderJournalDialog(current: () => OrderSources, kept: () => readonly OrderJournalRow[]) {
  const dialog = $<HTMLDialogElement>('order-journal-dialog')!;
  const form = $<HTMLFormElement>('order-journal-filters')!;
  const field = (name: keyof OrderFilter) => form.elements.namedItem(name) as HTMLInputElement;
  const accountList = form.elements.namedItem('account') as HTMLSelectElement;
  // The cast checks nothing: the controls of the form must bear the names of the filter's fields.
  const readFilter = () => Object.fromEntries(new FormData(form)) as unknown as OrderFilter;
  const previous = $<HTMLButtonElement>('order-journal-previous')!;
  const next = $<HTMLButtonElement>('order-journal-next')!;
  let fetched = nothing;
  /** The accounts that were connected at the last request. One whose relay was only away needs no other. */
  let asked = new Set<string>();
  // Set only while a request runs; `draw` reads it to show that orders are loading.
  let request: AbortController | undefined;
  // Counted from 0; the status line adds 1.
  let page = 0;

  // Brings the account list of the form up to date and also returns the accounts, so the callers
  // filter on the same ones they offer.
  function listAccounts() {
    const accounts = journalAccounts(current());
    const offered = accounts.map(({ key, label }) => [label, key] as const);
    offerChoices(accountList, [['Tous les comptes', ''], ...offered]);
    return accounts;
  }

  function draw(): void {
    if (!dialog.open) return;
    const accounts = listAccounts();
    // An account that leaves doesn't trigger a request: its rows are merely filtered out, and show
    // again when it returns. `refresh` notes the accounts before it draws, or the two would call
    // each other without end.
    if (accounts.some(({ key }) => !asked.has(key))) return void refresh();
    const filter = readFilter();
    const rows = selectOrders([...fetched.rows, ...kept()], filter, accounts);
    const pages = Math.ceil(rows.length / pageSize);
    // A narrower filter can leave the page beyond the end. With 301 orders there are three pages,
    // the last holding one row; at 150 or fewer the buttons vanish.
    page = clamp(page, 0, pages - 1);
    previous.hidden = next.hidden = pages < 2;
    previous.disabled = page === 0;
    next.disabled = page >= pages - 1;
    const labels = new Map(accounts.map(({ key, label }) => [key, label]));
    const shown = rows.slice(page * pageSize, (page + 1) * pageSize);
    render(
      shown.map(row => orderLine(row, labels.get(row.account))),
      $('order-journal-rows')!,
    );

    // The count gives way to a more pressing message: first an invalid range, then a running
    // request, then the lack of accounts. Failures of single sources are added to whichever is
    // shown.
    let status = `${rows.length} ordre(s)${pages > 1 ? ` · Page ${page + 1}/${pages}` : ''}`;
    if (!period(filter)) status = 'Choisis une plage de dates valide.';
    else if (request) status = 'Chargement des ordres…';
    else if (!accounts.length) status = 'Aucun compte connecté.';
    paintText($('order-journal-status')!, fetched.failures ? `${status} · ${fetched.failures}` : status);
  }

  function cancel(): void {
    request?.abort();
    request = undefined;
  }

  async function refresh(): Promise<void> {
    // Ends the previous request first, so that at most one can still deliver its rows.
    cancel();
    fetched = nothing;
    current().pollIbkr();
    const accounts = listAccounts();
    // Notes all the connected accounts, even when the filter names one, because `draw` compares
    // against the whole list.
    asked = new Set(accounts.map(({ key }) => key));
    const filter = readFilter();
    const range = period(filter);
    // Accounts without a `read` have nothing to fetch here, and a chosen account leaves the others
    // out.
    const wanted = accounts.filter(({ key, read }) => read && (!filter.account || key === filter.account));
    if (!range || !wanted.length) return draw();
    // Kept from before the wait, to tell afterwards whether the session is still the same.
    const { token } = current();
    const { signal } = (request = new AbortController());
    // Comes after `request` is set, so that the loading text appears.
    draw();
    const answer = await fetchOrders(wanted, range, signal);
    // A newer refresh or the closing of the dialog has taken over; writing here would overwrite
    // its state.
    if (signal.aborted) return;
    // An answer of an ended session is not shown; "0 ordre(s)" in its place would be untrue.
    if (current().token !== token) return refresh();
    // Cleared before the draw, or the status would go on saying that orders are loading.
    request = undefined;
    fetched = answer;
    draw();
  }

  // Sets the page before showing. `draw` brings a page outside the range back into it, so the
  // buttons may pass a neighbour unchecked.
  function turnTo(wanted: number, show: () => unknown = draw): void {
    page = wanted;
    show();
  }

  form.addEventListener('submit', event => {
    event.preventDefault();
    turnTo(0, refresh);
  });
  // These three decide what is asked of the relays, so a change needs a new request.
  for (const name of ['from', 'to', 'account'] as const)
    field(name).addEventListener('change', () => turnTo(0, refresh));
  // These only sift the rows already held, so the table can follow at each keystroke.
  for (const name of ['type', 'status', 'side', 'contract'] as const)
    field(name).addEventListener('input', () => turnTo(0));
  previous.addEventListener('click', () => turnTo(page - 1));
  next.addEventListener('click', () => turnTo(page + 1));
  // Closing by any means, Escape included, drops the running request.
  dialog.addEventListener('close', cancel);

  return {
    draw,
    open(): void {
      if (dialog.open) return;
      // If either date is missing, both are set to the last seven days, today included: on 5 March
      // 2026 that is 27 February to 5 March. Dates already chosen are kept.
      if (!field('from').value || !field('to').value) {
        const today = newYorkDate(Date.now());
        field('from').value = dateText(today - 6 * calendarDay);
        field('to').value = dateText(today);
      }
      // The dialog must be open before the refresh, because `draw` returns at once on a closed
      // one.
      dialog.showModal();
      void refresh();
    },
  };
}
