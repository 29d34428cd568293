/*
 * Renders the table body and the list of reasons of the sizing dialog as lit-html templates. A
 * view's rows go through `accountRows`, which gives two table rows per account, figures first and
 * constraints under them, and takes the details of its budget cell from `riskNotes`. Optional
 * lines are built as a text or false, and a false one leaves nothing behind. Empty input gives a
 * sentence in place of a blank table or list.
 */
import { html, type TemplateResult } from 'lit-html';
import { journalPercentNumber as twoDecimals } from '../../formats';
import type { SizingRow } from '../types';
import { money, type SizingView } from './texts';

const notes = (...texts: (string | false)[]) => texts.map(text => (text ? html`<small>${text}</small>` : ''));
/**
 * False for a missing, NaN or infinite figure, which `notes` turns into nothing; 0 is finite and
 * is shown.
 */
const amount = (label: string, value: number | undefined, after = '') =>
  Number.isFinite(value) && `${label} ${money(value)}${after}`;

function riskNotes(row: SizingRow) {
  const { equity, riskPercent, accountRiskLimit, varRiskPerContract } = row;
  // A limit given for the account wins, even one of 0; otherwise 50 000 at 0.25 % gives 125.
  // Missing or negative equity fails the comparison, so the ceiling's line is left out.
  const cap = equity! >= 0 ? (accountRiskLimit ?? (equity! * riskPercent) / 100) : undefined;
  const basis = Number.isFinite(varRiskPerContract) ? ' · MAX(SL, VaR)' : ' · SL + frais';
  // The VaR line alone has a fallback text: `amount` gives false and `||` replaces it, so the
  // trader reads that the figure is unavailable.
  return notes(
    amount('Risque calculé', row.riskAmount),
    amount(`Plafond choisi ${twoDecimals(riskPercent)} % par trade et par compte :`, cap),
    amount('SL + frais / contrat :', row.stopRiskPerContract),
    amount('VaR + frais / contrat :', varRiskPerContract) || 'VaR / contrat : indisponible',
    amount('Risque retenu / contrat :', row.effectiveRiskPerContract, basis),
  );
}

function accountRows(row: SizingRow, isSimulated: boolean): TemplateResult {
  const { label, key, propFirm, conditional, quantity, riskQuantity, constraints } = row;
  const doubt = propFirm
    ? 'Conditionnelle · limites de risque à confirmer'
    : 'Conditionnelle · marge ou limite à confirmer';
  // An account without constraints still gets one list item, so its second row isn't left blank.
  const limits = constraints.length ? constraints : ['Selon les données et limites disponibles.'];
  return html`
    <tr data-conditional=${conditional} data-blocked=${quantity === 0}>
      <th scope="row">${label || key || 'Compte'}${notes((row.simulated || isSimulated) && 'Simulation')}</th>
      <td data-label="Capital / coussin">${money(row.equity)}${notes(
        amount('Coussin', row.cushion),
        row.manualDrawdownUsed && 'Drawdown saisi appliqué comme plafond',
      )}</td>
      <td data-label="Marge disponible">${propFirm ? 'Non requise · prop firm' : money(row.availableMargin)}${notes(
        amount('Requise', row.marginRequired),
        row.manualMarginUsed && 'Marge saisie appliquée comme plafond',
      )}</td>
      <td data-label="Quantité proposée"><strong class="sizing-quantity">${quantity}</strong>${notes(
        conditional && doubt,
        riskQuantity !== quantity && `Capacité de risque : ${riskQuantity}`,
      )}</td>
      <td>Budget ${money(row.budget)}${riskNotes(row)}</td>
    </tr>
    <tr>
      <td colspan="5"><strong>Contraintes</strong><ul>${limits.map(text => html`<li>${text}</li>`)}</ul></td>
    </tr>`;
}

/** The body of the table of quantities. */
export const sizingRows = ({ rows, simulated }: SizingView): unknown =>
  rows.length
    ? rows.map(row => accountRows(row, simulated))
    : html`<tr><td colspan="5">Quantité indisponible : capital, stop, valeur du point ou contraintes manquants.</td></tr>`;

/** The arguments of the grade. */
export const reasonItems = (reasons: readonly string[] = []): unknown =>
  (reasons.length ? reasons : ['Aucun argument exploitable pour le moment.']).map(
    text => html`<li>${text}</li>`,
  );
