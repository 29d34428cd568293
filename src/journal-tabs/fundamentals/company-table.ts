/*
 * Draws the table of companies behind the score, narrowed by a search text and a filter on
 * direction. The last reading is kept, so that typing, filtering or opening the block can redraw
 * without a new one. All these events and each new reading end in the same drawing function, which
 * does nothing while the block is closed or before the first reading.
 */
import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { plain, signed } from '../../providers/fundamentals/flip/figures';
import type { FlipCompanyRow } from '../../providers/fundamentals/flip/types';
import { missing } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { toneOf } from '../texts';
import type { FlipReading } from './evidence';
import { ratiosText, reasonsText } from './texts';

/** Writes a company as a link to its analysis, where there is one. */
export type CompanyName = (company: Pick<FlipCompanyRow, 'symbol' | 'name'>, text: string) => unknown;

const eventBlocks = ['earnings', 'analysts', 'news'] as const;

/** Connects the table of all companies with its search and its filter; answers what draws it while it is open. */
export function createCompanyTable($: Lookup, named: CompanyName): (reading: FlipReading) => void {
  const search = $<HTMLInputElement>('market-flip-search')!;
  const filter = $<HTMLSelectElement>('market-flip-filter')!;
  const block = search.closest('details')!;
  let last: FlipReading | undefined;

  function rowView(row: FlipCompanyRow) {
    const { symbol, available, evidence } = row;
    const events = eventBlocks.map(
      kind => evidence[kind].reasons.map(({ label }) => label).join(' ; ') || missing,
    );
    return html`<tr data-direction=${available ? toneOf(row.direction) : 'missing'} title=${reasonsText(row)}>
      <td>${named(row, symbol)}</td><td>${plain(row.weight)} %</td>
      <td class="pane-signed">${available ? row.label : 'Non renseigné'}</td>
      <td class="pane-signed">${signed(row.contribution)} pts</td>
      ${[ratiosText(row, last!.input.records.get(symbol)), ...events].map(text => html`<td class="pane-words"><div>${text}</div></td>`)}
    </tr>`;
  }

  function draw(): void {
    // A reading that arrives while the block is closed is only stored; the toggle event draws it
    // on opening.
    if (!last || !block.open) return;
    const { companies } = last.model;
    const query = search.value.trim().toUpperCase();
    // Both sides of the search are in upper case, and an empty search matches every name. An empty
    // filter lets all rows pass; otherwise its value must equal the direction as text, or
    // "missing" for a company without data, whose own direction is then ignored.
    const shown = companies.filter(
      ({ symbol, name, available, direction }) =>
        `${symbol} ${name}`.toUpperCase().includes(query) &&
        ['', available ? String(direction) : 'missing'].includes(filter.value),
    );
    paintText(
      $('market-flip-company-count')!,
      `${shown.length}/${companies.length} entreprises affichées · contribution en points du score de l’indice.`,
    );
    // Rows are keyed by symbol, so a row element stays with its company when the search or a new
    // order moves it. Symbols must be unique for this.
    render(
      repeat(shown, ({ symbol }) => symbol, rowView),
      $('market-flip-company-rows')!,
    );
  }
  search.addEventListener('input', draw);
  filter.addEventListener('change', draw);
  block.addEventListener('toggle', draw);
  return reading => {
    last = reading;
    draw();
  };
}
