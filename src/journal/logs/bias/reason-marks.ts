import { html, nothing, type TemplateResult } from 'lit-html';
import type { FocusLayers } from '../../chart/focus';
import { audioNumber } from '../../formats';
import type { JournalTradeReason } from '../../reasons/types';

/** Reasons of one moment, and the ids of those that the trader marked, in that order. */
export interface MarkedReasons {
  reasons: readonly JournalTradeReason[];
  marks: ReadonlySet<string>;
}

const groups = [
  { side: 1, name: 'Arguments haussiers' },
  { side: -1, name: 'Arguments baissiers' },
  { side: 0, name: 'Arguments neutres' },
] as const;

/** What the chart draws of the marked reasons: their pictures, and a caption for one that has none. */
export function markedLayers({ reasons, marks }: MarkedReasons, asOf: number): FocusLayers | undefined {
  const marked = [...marks].flatMap(id => reasons.find(reason => reason.id === id) ?? []);
  if (!marked.length) return undefined;
  const layers = marked.map(
    ({ visual, label, side }) => visual ?? { argumentCaption: { label, side, time: asOf } },
  );
  return { asOf, layers };
}

function reasonItem(
  { id, label, description, contribution, visual }: JournalTradeReason,
  isMarked: boolean,
  toggle: (id: string) => void,
): TemplateResult {
  const hint = visual
    ? 'Afficher ou retirer le repère du graphique.'
    : 'Afficher ou retirer le texte sur le graphique.';
  const weight = html`<small class="chart-trade-reason-weight">Contribution du facteur · ${audioNumber(contribution)} pts</small>`;
  return html`<li><button type="button" class="chart-trade-reason" aria-pressed=${isMarked}
    title=${[description, hint].filter(Boolean).join(' ')} @click=${() => toggle(id)}><span>${label}</span>
    ${contribution === undefined ? nothing : weight}</button></li>`;
}

/** The reasons for, against and beside a bias, each as a button that marks it. */
export function reasonGroups({ reasons, marks }: MarkedReasons, toggle: (id: string) => void) {
  return groups.map(({ side, name }) => {
    const found = reasons.filter(reason => reason.side === side);
    const items = found.map(reason => reasonItem(reason, marks.has(reason.id), toggle));
    const empty = html`<p class="detail">Aucun argument relevé.</p>`;
    return html`<section data-side=${side}><h3>${name} · ${found.length}</h3>
      ${found.length ? html`<ul>${items}</ul>` : empty}</section>`;
  });
}
