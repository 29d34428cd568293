import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import type { StayingWarning } from '../dangers/dangers';

const line = ({ text, urgent, actions }: StayingWarning) =>
  html`<p ?data-urgent=${urgent}><span>${text}</span>${actions.map(
    ({ label, run, disarms = false }) =>
      html`<button type="button" ?data-disarms=${disarms} @click=${run}>${label}</button>`,
  )}</p>`;

/** Shows the dangers that stay on the screen until they have passed, whatever account or market is shown. */
export function renderStayingWarnings(warnings: readonly StayingWarning[]): void {
  const box = $('zirivez-warnings')!;
  if (box.hidden && !warnings.length) return;
  paintHidden(box, !warnings.length);
  render(
    repeat(warnings, ({ accountId, key }) => `${accountId} ${key}`, line),
    box,
  );
}
