/*
 * Shows, in a modal dialog, the rows of data behind one block of the score. Opening stores the
 * kind and goes back to the first page; every draw then reads the current evidence anew, builds
 * all rows and renders only those up to the present limit. The limit and the kind are shared by
 * the drawing, the button for more and the refresh, so a refresh keeps the rows that the trader
 * has already unfolded.
 */
import { html, nothing, render } from 'lit-html';
import { webAddress } from '../../../calendar-macro/calendar/links';
import type { EodhdArchiveStatus } from '../../../providers/eodhd/news/archive';
import { flipComponentLabels } from '../../../providers/fundamentals/flip/settings';
import type { FlipCompanyRow } from '../../../providers/fundamentals/flip/types';
import { missing } from '../../../shell/formats';
import type { Lookup } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { companyLink } from '../../company/parts';
import { newYork } from '../../texts';
import type { FlipReading } from '../evidence';
import { type DetailKind, type DetailRow, given, notGiven } from './row';
import { fundamentalDetailRows } from './rows';

/** The dialog that lists the data behind a block of the score. */
export interface FundamentalDetails {
  open(kind: DetailKind): void;
  /** Draws it again while it is open. */
  refresh(): void;
}

/** What the dialog reads and leads to. */
export interface DetailsNeeds {
  read(): FlipReading;
  archiveStatus(): EodhdArchiveStatus;
  openCompany(symbol: string): void;
}

const titles: Record<DetailKind, string> = {
  ...flipComponentLabels,
  analysts: 'Upgrades / downgrades et analystes',
  insiders: 'Transactions d’initiés',
};

/** A year of news has tens of thousands of rows: they come a page at a time. */
const pageLength = 300;

function countText(
  count: number,
  { horizon, shortDays, model }: FlipReading,
  archive: EodhdArchiveStatus,
): string {
  if (model.replay) return `Replay · ${count} ligne(s) disponible(s) au ${newYork(model.asOf)}.`;
  const span = {
    short: `${shortDays} jours`,
    medium: 'résultats trimestriels',
    long: 'résultats annuels et analystes',
  }[horizon];
  // During a collection the fraction tells its progress, and otherwise how many symbols have a
  // loaded archive: 40 done of 100 reads "40/100 titres vérifiés dans la collecte en cours".
  const [done, state] = archive.running
    ? [archive.done, 'vérifiés dans la collecte en cours']
    : [archive.loaded, 'avec archives mémorisées'];
  return `${count} ligne(s) · ${span} · ${done}/${archive.total} titres ${state}. Les listes reflètent les données reçues, sans garantie d’exhaustivité du fournisseur.`;
}

function sourceLink(link: string | undefined): unknown {
  const address = webAddress(link);
  // An address that carries a user name or a password gets no link, and its cell stays empty.
  if (!address || new URL(address).username || new URL(address).password) return nothing;
  return html`<a href=${address} target="_blank" rel="noopener noreferrer">Ouvrir la source</a>`;
}

function rowView(
  { date, title, details, source, link }: DetailRow,
  company: FlipCompanyRow | undefined,
  name: unknown,
) {
  // A row may belong to no company of the model, such as market news without a symbol; its weight
  // and contribution then show the placeholder. The contribution is that of the whole company and
  // repeats on each of its rows, so these cells must not be added up.
  return html`<tr><td>${name}</td><td>${company ? `${given(company.weight)} %` : missing}</td>
    ${[date, title, details].map(text => html`<td class="pane-words">${text || notGiven}</td>`)}
    <td>${source || notGiven}</td>
    <td>${company ? `${given(company.contribution)} pts · total du titre` : missing}</td>
    <td>${sourceLink(link)}</td></tr>`;
}

/** Connects the dialog. */
export function setupFundamentalDetails(
  $: Lookup,
  { read, archiveStatus, openCompany }: DetailsNeeds,
): FundamentalDetails {
  const dialog = $<HTMLDialogElement>('market-fundamental-details')!;
  const part = (name: string) => $(`market-fundamental-detail-${name}`)!;
  let kind: DetailKind = 'fundamentals';
  let shown = pageLength;

  function nameOf(symbol: string): unknown {
    if (kind !== 'fundamentals') return symbol;
    return companyLink(symbol, `de ${symbol}`, () => {
      // A modal dialog makes the rest of the page inert, so it must close before the company's
      // section is brought up and focused.
      dialog.close();
      openCompany(symbol);
    });
  }

  function draw(): void {
    const reading = read();
    const rows = fundamentalDetailRows(kind, reading);
    const companies = new Map(reading.model.companies.map(company => [company.symbol, company]));
    paintText(part('title'), titles[kind]);
    // Counts all rows, not only those rendered so far.
    paintText(part('count'), countText(rows.length, reading, archiveStatus()));
    render(
      rows.slice(0, shown).map(row => rowView(row, companies.get(row.symbol), nameOf(row.symbol))),
      part('rows'),
    );
    // With 700 rows, the limits 300 and 600 keep the button, and the next one, 900, shows all rows
    // and hides it.
    part('more').hidden = rows.length <= shown;
  }

  part('more').addEventListener('click', () => {
    shown += pageLength;
    draw();
  });
  return {
    open(wanted) {
      kind = wanted;
      shown = pageLength;
      draw();
      // Another kind may be asked for while the dialog is open; it is then only redrawn, since
      // showModal can throw on an open dialog.
      if (!dialog.open) dialog.showModal();
    },
    refresh() {
      if (dialog.open) draw();
    },
  };
}
