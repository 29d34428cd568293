/*
 * Draws the compact scenario model into a root element with lit-html, and writes the note and the
 * comparison with the journal's forecast into a separate element. The caller decides visibility
 * through `root.hidden`, which the explanation follows. Each row of the model becomes one cell.
 */
import { html, render } from 'lit-html';
import type { JournalForecast } from '../../journal/types';
import { paintHidden, paintText } from '../../shell/paint';
import { shareText } from './formats';
import { compactForecastScenarioModel, forecastModelComparison, type ScenarioRow } from './scenario-model';
import type { JointContext, ScenarioForecast } from './types';

function cell(row: ScenarioRow, joint: JointContext | undefined) {
  const { label, shortLabel, direction, probability, historicalProbability, targetValue, value } = row;
  // With a joint context the tooltip has to tell the score from the historical frequency, because
  // the cell itself shows just one value.
  const hint = joint
    ? `${label} · score croisé estimé ${value} · fréquence historique ${shareText(historicalProbability)}. ${joint.detail}`
    : label;
  return html`<div class="forecast-scenario-cell" title=${hint} data-direction=${direction}
    data-available=${probability !== undefined}>
    <span title=${label}>${shortLabel}</span>
    <span class="forecast-scenario-target">${targetValue}</span>
    <b>${value}</b>
  </div>`;
}

/** Shows a forecast's three scenarios and the line that explains them. Only what changed is written. */
export function renderForecastScenarioBox(
  root: HTMLElement,
  forecast: ScenarioForecast | undefined,
  { journalForecast, explanation }: { journalForecast?: JournalForecast; explanation: HTMLElement },
): void {
  paintHidden(explanation, Boolean(root.hidden));
  // A hidden box keeps its old content and costs no model; it needs another call once the root is
  // visible again.
  if (root.hidden) return;
  const { rows, source, fullSource, note, jointContext } = compactForecastScenarioModel(forecast);
  const text = [note, forecastModelComparison(forecast, journalForecast)].filter(Boolean).join(' · ');
  paintText(explanation, text);
  render(
    html`<div class="forecast-scenario-heading" title=${fullSource}>${source}</div>
      <div class="forecast-scenario-grid">${rows.map(row => cell(row, jointContext))}</div>`,
    root,
  );
}
