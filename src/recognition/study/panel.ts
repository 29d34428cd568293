/*
 * Renders the study's evidence into a given root with lit-html, and empties and hides the root
 * when there is none. Rows are keyed by id, so the browser's own open state stays with its event
 * when the order changes.
 */
import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { paintHidden } from '../../shell/paint';
import { describeStudy, type StudyRow } from './describe';
import type { NqStudyEvidence } from './types';

const rowView = ({ title, state, short, details }: StudyRow) =>
  html`<details class="nq-study-row">
    <summary><b>${title} · ${state}</b>${short ? html`<small>${short}</small>` : nothing}</summary>
    <div class="nq-study-row-body">
      ${details.map(({ label, text }) => html`<p>${label ? html`<b>${label}</b> · ` : nothing}${text}</p>`)}
    </div>
  </details>`;

/** Shows the study in a collapsible root, or hides that. A row stays the same element as long as its event lasts. */
export function renderNqStudy(
  root: HTMLElement,
  evidence: NqStudyEvidence | undefined,
  { horizon, replay }: { horizon: number; replay?: boolean },
): void {
  paintHidden(root, !evidence);
  if (!evidence) return void render(nothing, root);
  const { captions, rows } = describeStudy(evidence, horizon, replay);
  // Must be read before rendering, which may move or remove the focused row.
  const focused = root.querySelector<HTMLElement>('.nq-study-row > summary:focus');
  render(
    html`<summary class="nq-study-heading"><b>Étude historique NQ</b> <span>${evidence.session?.label}</span></summary>
      <div class="nq-study-body">
        ${captions.map(text => html`<p class="nq-study-caption">${text}</p>`)}
        ${repeat(rows, row => row.id, rowView)}
      </div>`,
    root,
  );
  // Moving an element in the document can cost it the focus. A row that is still connected gets it
  // back; otherwise the first summary in the root, the heading, takes it, without scrolling.
  if (focused && focused !== root.ownerDocument.activeElement)
    (focused.isConnected ? focused : root.querySelector('summary'))?.focus({ preventScroll: true });
}
