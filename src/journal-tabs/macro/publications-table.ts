/*
 * Renders a window of publications as table rows, with a sentence that counts them. The rows and
 * the counts come ready-made from the window, so nothing is filtered or sorted here. Each missing
 * value gets a wording of its own, so a gap is not mistaken for a figure.
 */
import { html, render } from 'lit-html';
import { countryLabel } from '../../calendar-macro/model/countries';
import {
  givenValue,
  type PublicationRow,
  type PublicationWindow,
} from '../../calendar-macro/model/publications';
import { timeOf } from '../../calendar-macro/model/replay-releases';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { newYork } from '../texts';

/**
 * The order of the arguments is the order of preference. The fallback replaces only null or
 * undefined, so a zero that givenValue returns is still shown.
 */
const shown = (...values: unknown[]) => givenValue(...values) ?? 'Non fourni';

/**
 * Collects the origin of the figures for the tooltip of the row. Parts that do not apply are falsy
 * and are filtered out, so no stray separators remain.
 */
function originOf(row: PublicationRow): string {
  const { unit, forecastMetadata: consensus, modelForecastMetadata: model } = row;
  return [
    unit && `Unité ${unit}`,
    row.importanceBasis,
    consensus?.source && `Consensus ${consensus.source}`,
    model &&
      `Prévision ${model.predictionClass} · ${model.source || 'FXMacroData'} · publiée ${newYork(timeOf(model.generatedAt))}`,
    row.timeBasis === 'observation' && 'Date d’observation : ce relevé n’est pas une heure de publication',
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * A row without a time shows its date and says that the hour is missing. A scheduled row shows 'À
 * venir' in the result column, even if it carries a result.
 */
const line = (row: PublicationRow) => html`<tr title=${originOf(row)}>
  <td>${row.time === undefined ? `${row.date} · heure non fournie` : newYork(row.time)}</td>
  <td>${row.country ? countryLabel(row.country) : row.currency}</td>
  <td class="pane-words">${row.title}</td>
  <td>${shown(row.modelForecast, row.prediction)}</td>
  <td>${shown(row.forecast, row.consensus)}</td>
  <td>${row.scheduled ? 'À venir' : shown(row.actual)}</td>
  <td>${shown(row.previous)}</td>
  <td class="pane-words">${row.source || row.provider || 'Source non fournie'}</td>
</tr>`;

/** Lists what was received, and counts it. */
export function renderMacroPublications($: Lookup, received: PublicationWindow): void {
  const { rows, from, to, actual, consensus, missingConsensus } = received;
  render(rows.map(line), $('market-macro-publication-rows')!);
  // An empty table gets advice on what to check; otherwise the remark reminds that received data
  // and score coverage differ.
  const remark = rows.length
    ? 'La réception de données et la couverture du score sont distinctes.'
    : 'Aucune publication reçue pour cette période et les pays cochés ; vérifie le chargement, les droits et les filtres.';
  paintText(
    $('market-macro-publication-count')!,
    `${rows.length} publication(s) reçue(s) · ${from} → ${to} · ${actual} résultat(s) réel(s), ${consensus} consensus · ${missingConsensus} résultat(s) sans consensus. ${remark}`,
  );
}
