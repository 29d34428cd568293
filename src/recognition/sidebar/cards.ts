/*
 * Groups the matches of a result by scenario, renders them as cards with lit-html and draws their
 * mini charts as they come into sight. The returned function stores the result and filter, renders
 * the markup, then starts a new round of drawing. Resizing the grid starts such a round too, and
 * the sight helper is handed the same drawing function, so both read the one stored result.
 * Rendering has to come first, because drawing looks up the canvases in the grid.
 */
import { html, nothing, render } from 'lit-html';
import { directionalScenarioLabel, scenarioDirection } from '../../journal/statistics/scenarios';
import { coverageTime } from '../../shell/formats';
import { createSight } from '../../shell/sight';
import { pointsText } from '../forecast/formats';
import type { RecognitionMatch, RecognitionResult } from '../search/types';
import { drawRecognitionMini } from './mini-chart';

/** The name of a scenario in the trend of a result. */
export const scenarioLabel = (key: string, { direction }: RecognitionResult): string =>
  directionalScenarioLabel(key, scenarioDirection(key, direction));

function groups(result: RecognitionResult, filter: string, open: (match: RecognitionMatch) => void) {
  // The canvas keeps its match's index in the whole result, not in its section, so that `paint`
  // finds the right match under any filter.
  const card = (match: RecognitionMatch) =>
    html`<button type="button" class="recognition-card" @click=${() => open(match)}>
      <b>#${match.rank} · ${coverageTime(match.cut)}</b>
      <canvas role="img" data-index=${result.matches.indexOf(match)}
        aria-label="Analogue ${match.rank} et sa suite historique à ${result.horizon} minutes"></canvas>
      <span>${scenarioLabel(match.category, result)} · ${pointsText(match.projectedChange)} pts actuels</span>
    </button>`;
  // Sections follow the order of `categories`. One that is empty or filtered out returns an empty
  // list, which flatMap drops.
  const shown = result.categories.flatMap(({ key }) => {
    const matches = result.matches.filter(({ category }) => category === key);
    if (!matches.length || (filter !== 'all' && filter !== key)) return [];
    return html`<section data-category=${key} data-direction=${scenarioDirection(key, result.direction)}>
      <h4>${scenarioLabel(key, result)} · ${matches.length} graphique(s) du Top 50</h4>
      ${matches.map(card)}
    </section>`;
  });
  return shown.length
    ? shown
    : html`<p class="detail">Aucun analogue de ce scénario dans le Top 50 courant.</p>`;
}

/** The analogs as cards, by scenario. Only the cards in sight are painted. Gives back what shows a result. */
export function createCards(
  grid: HTMLElement,
  open: (match: RecognitionMatch) => void,
): (result: RecognitionResult | undefined, filter: string) => void {
  let shown: { result?: RecognitionResult; filter?: string } = {};
  let painted = new WeakSet<Element>();
  const sight = createSight(paint);

  function paint(): void {
    const { result } = shown;
    if (!result) return;
    for (const canvas of grid.querySelectorAll('canvas')) {
      sight.follow(canvas);
      if (painted.has(canvas) || !sight.sees(canvas)) continue;
      painted.add(canvas);
      drawRecognitionMini(canvas, result.matches[Number(canvas.dataset.index)], result.pattern);
    }
  }

  function repaint(): void {
    // lit-html reuses canvas elements between renders, so a canvas drawn for the former result
    // must not count as done.
    painted = new WeakSet();
    paint();
  }

  new ResizeObserver(repaint).observe(grid);
  return (result, filter) => {
    // Compared by identity: a result changed in place would not be drawn again.
    if (result === shown.result && filter === shown.filter) return;
    shown = { result, filter };
    render(result ? groups(result, filter, open) : nothing, grid);
    repaint();
  };
}
