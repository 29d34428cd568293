/*
 * Turns the rows of the macro model into expandable cards, one per country, with its score,
 * pillars, evidence and coming publications. Each piece of evidence is weighed against the pillars
 * of its own row, which is why the row passes both down. The cards only display: nothing here
 * changes the model.
 */
import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { evidencePoints } from '../../calendar-macro/model/macro-economy';
import type { MacroCountryRow, MacroEvidence, MacroPillarScore } from '../../calendar-macro/model/types';
import { counted } from '../../shell/french';
import { amount, newYork, signed, toneOf } from '../texts';

function evidenceItem(item: MacroEvidence, pillars: readonly MacroPillarScore[]) {
  // The pillar named by the item must be among those passed in, as the lookup has no fallback.
  const points = evidencePoints(item, pillars.find(({ key }) => key === item.pillar)!);
  // An item with a time basis shows the period that it observes, as its time is not presented as a
  // publication time; the others show their time.
  const when = item.timeBasis ? `période ${item.observationPeriod}` : newYork(item.time);
  const sum = `Signal ${signed(item.signal)} × importance ${amount(item.importance)} × fraîcheur ${amount(item.decay)}`;
  const span = `${item.observations} publication(s) sur ${counted(Math.round(item.spanDays), 'jour')}.`;
  return html`<li data-direction=${toneOf(item.signal)} title="${sum} ; échelle de comparaison ${amount(item.scale)}. ${span}"><b>${item.title}</b> · résultat ${item.actual} / référence ${item.baseline} · ${item.basis} · <b class="pane-signed">${signed(points)} pts</b> · ${item.source} · ${when}</li>`;
}

function card(row: MacroCountryRow) {
  // A pillar with zero coverage still shows its score and weight, but is marked as not filled in,
  // so that a zero for lack of data differs from a neutral one.
  const pillars = row.pillars.map(
    ({ label, score, weight, coverage }) =>
      `${label} : ${signed(score)} pts / ${weight}${coverage ? '' : ' · non renseigné'}`,
  );
  const upcoming = row.upcoming.map(
    ({ title, time, impact }) =>
      `${title} · ${newYork(time)} · ${impact === 'High' ? 'impact élevé' : 'impact moyen'}`,
  );
  // The template does not bind the open state, so a redraw leaves it to the browser. Coverage is a
  // fraction: 0.4 is shown as 40 %.
  return html`<details class="macro-country-card pane-block" data-country=${row.id} data-direction=${toneOf(row.direction)}>
    <summary>${row.name} · ${row.label} · ${signed(row.score)} / 100 · couverture ${amount(row.coverage * 100)} %</summary>
    <p class="detail">${row.status}</p>
    <p>${row.analysis}</p>
    <p>${pillars.join(' ; ')}</p>
    <ul class="pane-list">${
      row.evidence.length
        ? row.evidence.map(item => evidenceItem(item, row.pillars))
        : html`<li>Aucune série chiffrée exploitable pour cet horizon.</li>`
    }</ul>
    ${upcoming.length ? html`<p>À surveiller, sans contribution au score : ${upcoming.join(' ; ')}</p>` : nothing}
  </details>`;
}

/** One card for each country; a card that is open stays open. */
export function drawCountryCards(container: HTMLElement, rows: readonly MacroCountryRow[]): void {
  render(
    repeat(rows, ({ id }) => id, card),
    container,
  );
}
