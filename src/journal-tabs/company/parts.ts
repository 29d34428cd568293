import { html, nothing, type TemplateResult } from 'lit-html';
import { missing, moment } from '../../shell/formats';

/** Date in words and minute, in New York. */
export const readingTime = moment({ dateStyle: 'medium', timeStyle: 'short' });

/** The parts that are there, between dots. */
export const joined = (...parts: (string | false | undefined)[]): string => parts.filter(Boolean).join(' · ');

/** A value in some format, or a dash. */
export const orMissing = (value: number | undefined, format: (value: number) => string): string =>
  Number.isFinite(value) ? format(value!) : missing;

/** One line of a list of figures. */
export type Figure = [label: string, value: string | undefined, tone?: string];

/** Names on the left, values on the right. */
export function figureList(figures: readonly Figure[]): TemplateResult {
  return html`<dl class="figures">${figures.map(
    ([label, value, tone]) =>
      html`<div><dt>${label}</dt><dd class=${tone ? 'pane-signed' : nothing} data-direction=${tone ?? nothing}>${value ?? missing}</dd></div>`,
  )}</dl>`;
}

/** A box with a title. */
export const card = (title: string, content: unknown): TemplateResult =>
  html`<section class="card"><h3>${title}</h3>${content}</section>`;

/** Some texts as the cells of a row. */
export const cells = (texts: readonly (string | undefined)[]): TemplateResult[] =>
  texts.map(text => html`<td>${text ?? missing}</td>`);

/** A table that scrolls sideways when it is too wide. */
export function table(
  name: string,
  headings: readonly string[],
  rows: readonly TemplateResult[],
): TemplateResult {
  return html`<div class="table-scroll" tabindex="0"><table class="pane-table" aria-label=${name}>
    <thead><tr>${headings.map(heading => html`<th scope="col">${heading}</th>`)}</tr></thead>
    <tbody>${rows}</tbody>
  </table></div>`;
}

/** A text that leads to the analysis of a company, which `whose` names: "d’ADOBE INC.", or "de AAPL" by its code. */
export function companyLink(text: string, whose: string, open: () => void): TemplateResult {
  return html`<button type="button" class="fundamental-company-link" aria-label="Lire l’analyse générale ${whose}"
    aria-controls="market-fundamental-company-analysis" @click=${open}>${text}</button>`;
}
