import { html, type TemplateResult } from 'lit-html';

/** Where a narrow table of `trade-cells` may break a text: between date and hour, and between points and dollars. */
export const cellParts = (text: string): TemplateResult[] =>
  text.split(/(?<=^\d{4}-\d\d-\d\d|·)\s/).map((part, index) => html`${index ? ' ' : ''}<span>${part}</span>`);
