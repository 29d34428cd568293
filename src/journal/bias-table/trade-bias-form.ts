/*
 * Draws the table of allowed biases as checkboxes, reads it from submitted form data and fills it
 * from a stored selection. A box is named `prefix-horizon` and its value is the key of a state;
 * reading relies on that name, filling on the box's data attributes, so the markup and both
 * functions must change together. Reading and filling pass through the same normalisation.
 */
import { html, type TemplateResult } from 'lit-html';
import { horizonLabels } from '../units';
import { biasStrengthLabels } from '../words';
import {
  normalizeTradeBiasSelection,
  type TradeBiasSelection,
  tableStrengths,
  tradeBiasStates,
} from './trade-bias-table';

/** The table of allowed biases, for a form in which its boxes are named after `prefix`. */
export function tradeBiasTableMarkup(prefix: string): TemplateResult {
  // The headings of one side. The spans of 3 below rest on `tableStrengths` having three entries;
  // the mixed column spans both heading rows and needs no cell here.
  const strengths = (tone: string) =>
    tableStrengths.map(key => html`<th scope="col" data-bias-tone=${tone}>${biasStrengthLabels[key]}</th>`);
  const row = ([horizon, name]: [string, string]) =>
    html`<tr><th scope="row">${name}</th>${tradeBiasStates.map(
      ({ key, label, tone }) =>
        html`<td data-bias-tone=${tone}><input type="checkbox" name="${prefix}-${horizon}" value=${key}
          data-trade-bias=${prefix} data-horizon=${horizon} aria-label="${name} · ${label}" title=${label}></td>`,
    )}</tr>`;
  return html`<div class="table-scroll" tabindex="0">
    <table class="trade-bias-table" aria-label="Biais autorisés à l’entrée">
      <thead>
        <tr>
          <th scope="col" rowspan="2">Horizon</th>
          <th scope="colgroup" colspan="3" data-bias-tone="bull">Haussier</th>
          <th scope="col" rowspan="2">Mixte / Range</th>
          <th scope="colgroup" colspan="3" data-bias-tone="bear">Baissier</th>
        </tr>
        <tr>${strengths('bull')}${strengths('bear')}</tr>
      </thead>
      <tbody>${Object.entries(horizonLabels).map(row)}</tbody>
    </table>
  </div>`;
}

/** What is checked in the table. */
export function readTradeBiasSelection(data: FormData, prefix: string): TradeBiasSelection {
  // `getAll` gives the values of the checked boxes. A horizon with none gives an empty list, which
  // the normalisation drops.
  const lists = Object.keys(horizonLabels).map(horizon => [horizon, data.getAll(`${prefix}-${horizon}`)]);
  return normalizeTradeBiasSelection(Object.fromEntries(lists));
}

/** Checks the boxes of a selection, and no others. */
export function fillTradeBiasTable(form: HTMLFormElement, selection: unknown, prefix: string): void {
  const allowed = normalizeTradeBiasSelection(selection);
  // A form may hold several such tables, so boxes of another prefix are left as they are. A
  // horizon absent from the selection has its boxes unchecked.
  for (const box of form.querySelectorAll<HTMLInputElement>('[data-trade-bias]'))
    if (box.dataset.tradeBias === prefix)
      box.checked = allowed[box.dataset.horizon!]?.includes(box.value) ?? false;
}
