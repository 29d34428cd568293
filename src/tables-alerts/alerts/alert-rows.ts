/*
 * Turns alert entries into table rows and keeps the rows of a table in step with the list it is
 * given. Each call of the returned function reuses the row of an entry it has drawn before, builds
 * the missing ones and removes those no longer listed. Rows are recognised by the entry object
 * itself, so callers must pass the same objects again. Apart from the end time, which is compared
 * at each call, later changes to an entry don't reach its row.
 */
import type { AlertEntry } from '../../feeds/alert-records';
import { alertDate, missing, newsClock } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { safeLink } from '../../shell/net/parse-address';
import { alertLocalMinute, alertTone, publishedNewsType } from './alert-journal';

/**
 * `endTime` is the one drawn last, kept apart because the entry itself is changed in place when
 * its period ends.
 */
interface AlertRow {
  row: HTMLTableRowElement;
  endTime?: number;
}

/** Gives back what shows alerts in a table body. On a busy market a hundred of them come between two drawings. */
export function createAlertRows(body: HTMLElement): (entries: readonly AlertEntry[]) => void {
  let rows = new Map<AlertEntry, AlertRow>();
  return entries => {
    const shown = new Map(entries.map(entry => [entry, rows.get(entry) ?? buildRow(entry)]));
    // Dropped rows go first, so that the walk below meets only rows that stay.
    for (const [entry, { row }] of rows) if (!shown.has(entry)) row.remove();
    // The walk compares each wanted row with the one in its place and moves only what differs.
    // With B, A on the page and C, B, A wanted, C is inserted before B, then B and A are passed
    // over untouched.
    let next = body.firstElementChild;
    for (const [{ endTime }, known] of shown) {
      const { row } = known;
      if (endTime !== known.endTime) {
        known.endTime = endTime;
        row.cells[1].replaceChildren(minute(endTime));
      }
      if (row === next) next = row.nextElementSibling;
      else body.insertBefore(row, next);
    }
    rows = shown;
  };
}

const sideLabels: Partial<Record<string, string>> = { bull: 'Bull', bear: 'Bear' };
const newsSideLabels: Partial<Record<string, string>> = {
  bull: 'Haussier',
  bear: 'Baissier',
  neutral: 'Neutre / indéfini',
};

let blankRow: HTMLTableRowElement | undefined;

/** The style lays the rows out as grids, which would cost them their meaning without these roles. */
function buildBlankRow(): HTMLTableRowElement {
  const row = makeElement(document, 'tr');
  row.setAttribute('role', 'row');
  // Six columns: start, end, contract, scope, name and value. The first cell is the header of its
  // row.
  for (let column = 0; column < 6; column++) {
    const cell = makeElement(document, column ? 'td' : 'th');
    cell.setAttribute('role', column ? 'cell' : 'rowheader');
    if (!column) cell.scope = 'row';
    if (column === 4) cell.className = 'alert-name';
    row.append(cell);
  }
  return row;
}

function buildRow(entry: AlertEntry): AlertRow {
  // Built at the first alert and shared by all tables. Cloning it copies the roles and classes at
  // once, instead of setting them again for each alert.
  blankRow ??= buildBlankRow();
  const row = blankRow.cloneNode(true) as HTMLTableRowElement;
  const isNews = entry.type === publishedNewsType;
  const tone = alertTone(entry);
  if (tone) row.dataset.direction = tone;
  row.toggleAttribute('data-news', isNews);
  const [start, end, contract, scope, name, value] = row.cells;
  start.append(minute(entry.time));
  end.append(minute(entry.endTime));
  contract.textContent = entry.contract;
  scope.textContent = entry.scope;
  // A neutral tone gets a label on news only, since `sideLabels` has no entry for it.
  const side = (isNews ? newsSideLabels : sideLabels)[tone];
  if (side) name.append(makeElement(document, 'span', { className: 'alert-direction' }, side), ' ');
  // A string given to `append` becomes a text node, so a name such as `<b>x</b>` appears literally
  // and is not read as markup.
  name.append(isNews ? newsName(entry) : entry.name);
  value.textContent = entry.value;
  return { row, endTime: entry.endTime };
}

function minute(time: number | undefined): HTMLElement | string {
  const local = alertLocalMinute(time);
  // An alert whose period has not ended has no `endTime` and shows the dash here.
  if (!local) return missing;
  // The text is the local minute, while the attribute and the tooltip carry the exact instant in
  // UTC.
  const instant = new Date(time!).toISOString();
  return makeElement(document, 'time', { dateTime: instant, title: instant }, local.replace('T', ' '));
}

function newsName(entry: AlertEntry): HTMLElement {
  const { name } = entry;
  const className = 'news-alert-link';
  const href = safeLink(entry.link);
  if (href)
    return makeElement(
      document,
      'a',
      { className, href, target: '_blank', rel: 'noopener noreferrer' },
      name,
    );
  const button = makeElement(document, 'button', { className, type: 'button' }, name);
  // The handler keeps the entry, so the dialog is filled from it at the click.
  button.addEventListener('click', () => showAlertNews(entry));
  return button;
}

/** Shows a headline that has no article to open. */
function showAlertNews({ name, value, time }: AlertEntry): void {
  $('alert-news-headline')!.textContent = name;
  $('alert-news-source')!.textContent =
    `${value || 'Source inconnue'} · ${alertDate(time)} · ${newsClock(time)} NY`;
  const dialog = $<HTMLDialogElement>('alert-news-detail')!;
  // The texts are replaced in any case, but `showModal` can throw on a dialog that is already
  // open.
  if (!dialog.open) dialog.showModal();
}
