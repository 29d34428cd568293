/*
 * Builds the table that compares one idea across several units. For a unit, the row takes the
 * shown sample, has it judged by the caller's qualify and words the result through stateOf.
 * Nothing is kept between calls: the viewed key comes in with the needs, and the button only
 * reports the key of its row through view.
 */
import { html, type TemplateResult } from 'lit-html';
import { entryShare } from '../../journal/formats';
import type { ProbabilityAssessment } from '../../journal/sizing/types';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import type { OutcomeSample } from '../../journal/statistics/types';
import { frameLabel } from '../model/analysis-frames';
import { shownSample, type UnitSamples } from './unit-samples';

/** How the table judges and what its buttons do. */
export interface ComparisonNeeds {
  viewed: string;
  isLate: boolean;
  qualify(sample: OutcomeSample | undefined): ProbabilityAssessment;
  view(key: string): void;
}

function stateOf(
  { error, pending, retained }: UnitSamples,
  { enough, allowed }: ProbabilityAssessment,
  isLate: boolean,
) {
  // A sufficient sample settles the state first, so an error or a pending calculation is told only
  // when there are too few cases. Lateness matters only while a calculation is pending with no
  // earlier result retained.
  if (enough) return allowed ? 'Seuil atteint' : 'Seuil non atteint';
  if (error) return error;
  if (!pending) return `Cas insuffisants · minimum ${minimumPotCases}`;
  return isLate && !retained ? 'Calcul trop long · relance Analyser ou vérifie le flux' : 'Calcul en cours…';
}

/** The idea on every checked unit, one row each. */
export function comparisonTable(
  units: readonly UnitSamples[],
  { viewed, isLate, qualify, view }: ComparisonNeeds,
): TemplateResult {
  const rows = units.map(unit => {
    const key = unit.profile.biasKey;
    const sample = shownSample(unit);
    // qualify must accept an undefined sample, as a unit may have none to show.
    const qualification = qualify(sample);
    return html`<tr data-frame=${key}>
      <th scope="row">${frameLabel(key)}</th>
      <td>${unit.analysis?.plan.label ?? '—'}</td>
      <td>${sample?.entered ?? '—'}</td>
      <td>${entryShare(qualification.frequency)}</td>
      <td>${stateOf(unit, qualification, isLate)}</td>
      <td><button type="button" aria-label=${`Voir l’analyse ${frameLabel(key)}`} aria-controls="trade-idea-result"
        aria-pressed=${key === viewed} @click=${() => view(key)}>Voir</button></td>
    </tr>`;
  });
  const heads = ['Unité', 'Biais', 'Cas', 'TP avant SL', 'État'].map(
    name => html`<th scope="col">${name}</th>`,
  );
  return html`<table><thead><tr>${heads}<td></td></tr></thead><tbody>${rows}</tbody></table>`;
}
