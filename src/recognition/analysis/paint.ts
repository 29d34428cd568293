/*
 * Writes a view into the section: selects, sentences, tables, cards and the two charts. The
 * returned function renders the text parts at each call and leaves it to lit-html and the paint
 * helpers to update the page. The canvases are costlier, so `drawCharts` keeps the marks of its
 * last drawing and returns early when they are the same.
 */
import { html, render } from 'lit-html';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { areSame } from '../closed-minutes';
import { archiveLines } from './archive-lines';
import { drawRmse, drawScatter } from './charts';
import type { AnalysisChoices } from './choices';
import { count, fixed } from './formats';
import { analysisCards, analysisLines, latestErrors } from './lines';
import type { AnalysisView, Measures } from './view';

const rowsView = (rows: string[][]) =>
  rows.map(cells => html`<tr>${cells.map(cell => html`<td>${cell}</td>`)}</tr>`);

/** Writes a view into the analysis's section; `notices` lead its status line. */
export function createAnalysisPainter(
  section: HTMLElement,
): (view: AnalysisView, choices: AnalysisChoices, notices: string[]) => void {
  const part = (name: string) => section.querySelector<HTMLElement>(`[data-part="${name}"]`)!;
  // Taken by their order in the markup: the first canvas is for the rolling error, the second for
  // the scatter.
  const [errors, scatter] = section.querySelectorAll('canvas');
  let drawn: unknown[] = [];

  function drawCharts(measures: Measures, { measure, rolling }: AnalysisChoices): void {
    // Width and pixel ratio belong to the marks because a resized section or a move to another
    // screen needs a new drawing even with unchanged measures.
    const marks = [
      measures,
      measure,
      section.clientWidth,
      section.ownerDocument.defaultView?.devicePixelRatio,
    ];
    if (areSame(drawn, marks)) return;
    drawn = marks;
    const { series, records, metrics } = measures;
    // `field` picks the same measure from the metrics and from the naive baseline, so the spoken
    // label compares like with like.
    const [field, name, unit, caption] =
      measure === 'mse'
        ? ([
            'mse',
            'MSE / EQM',
            'points carrés',
            'Évolution de l’erreur quadratique moyenne (MSE / EQM)',
          ] as const)
        : (['rmse', 'RMSE', 'points', 'Évolution du RMSE glissant'] as const);
    paintText(part('caption'), caption);
    drawRmse(errors, series, measure);
    drawScatter(scatter, records);
    errors.ariaLabel = `${name} glissant sur ${rolling} prévisions : ${fixed(metrics[field])} ${unit}. Référence naïve : ${fixed(metrics.baseline[field])}.`;
    scatter.ariaLabel = `${count(records.length)} prévisions comparées aux mouvements réellement observés, en points.`;
  }

  return (view, choices, notices) => {
    const groups = view.groups.length ? view.groups : [{ key: '', label: 'Aucune prévision enregistrée' }];
    // The options must exist before the loop below sets the selects: a select cannot take a value
    // that none of its options has.
    render(
      groups.map(({ key, label }) => html`<option value=${key} .textContent=${label}></option>`),
      part('group'),
    );
    for (const select of section.querySelectorAll('select')) {
      // The group select shows the group that the view really chose, which can differ from the
      // wanted one when that has no records.
      const value =
        select.name === 'group' ? (view.chosen?.key ?? '') : choices[select.name as keyof AnalysisChoices];
      if (select.value !== value) select.value = value;
    }
    const { lines, years } = archiveLines(view.archiveAudit, view.asOf);
    // The analysis's own sentences are spread last and win if an archive line has the same name.
    for (const [name, text] of Object.entries({ ...lines, ...analysisLines(view, notices) }))
      paintText(part(name), text);
    paintAttribute(part('stability'), 'data-status', view.measures.stability.status);
    paintHidden(part('years-block'), !view.archiveAudit);
    render(rowsView(years), part('years'));
    render(rowsView(latestErrors(view)), part('latest'));
    render(
      analysisCards(view).map(
        ([name, value, note]) =>
          html`<div><dt>${name}</dt><dd><b>${value}</b><small>${note}</small></dd></div>`,
      ),
      part('cards'),
    );
    drawCharts(view.measures, choices);
  };
}
