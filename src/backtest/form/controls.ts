import { html, nothing, type TemplateResult } from 'lit-html';
import { testFrames } from '../frames';

/** What a select offers: value to label, in this order. */
export type Choices = readonly (readonly [value: string, label: string, ...rest: unknown[]])[];

/** A field of the form. */
export type Control = HTMLInputElement | HTMLSelectElement;

/** The limits of a number; `null` leaves it without a minimum. */
export interface Bounds {
  step?: number | 'any';
  min?: number | null;
  max?: number;
}

/** A select, on its first choice unless another is named. */
export const choice = (name: string, label: string, choices: Choices, chosen?: string): TemplateResult =>
  html`<label><span>${label}</span><select name=${name}>${choices.map(
    ([value, text]) => html`<option value=${value} ?selected=${value === chosen}>${text}</option>`,
  )}</select></label>`;

/** A select of the units of a test. */
export const frameChoice = (name: string, label: string): TemplateResult =>
  choice(name, label, testFrames, '5m');

/** A required number: a whole one from 0, unless its bounds say otherwise. */
export const amount = (
  name: string,
  label: string,
  value: number,
  { step = 1, min = 0, max }: Bounds = {},
): TemplateResult =>
  html`<label><span>${label}</span><input type="number" name=${name} value=${value} step=${step}
    min=${min ?? nothing} max=${max ?? nothing} required></label>`;

/** A check box. */
export const box = (name: string, label: string, { checked = false, value = 'on' } = {}): TemplateResult =>
  html`<label class="bt-box"><input type="checkbox" name=${name} value=${value} ?checked=${checked}>${label}</label>`;

/** A quiet explanation. */
export const note = (text: string): TemplateResult => html`<p class="detail">${text}</p>`;

/** A titled frame around fields. */
export const group = (title: string, content: unknown): TemplateResult =>
  html`<fieldset><legend>${title}</legend>${content}</fieldset>`;

/** Fields side by side: narrow ones, wide ones, or whole groups. */
export const grid = (content: unknown, width: 'narrow' | 'wide' | 'halves' = 'wide'): TemplateResult =>
  html`<div class="bt-grid bt-${width}">${content}</div>`;

/** The field of a name. */
export const control = <Kind extends Control = HTMLInputElement>(within: ParentNode, name: string): Kind =>
  within.querySelector<Kind>(`[name="${name}"]`)!;

/** Shows or hides a field with its label. */
export function showField(field: Control, shown: boolean): void {
  field.closest('label')!.hidden = !shown;
}

/** Gives a field a value; a select that doesn't offer it keeps its own. */
export function fillField(field: Control, value: string): void {
  if (!('options' in field) || [...field.options].some(option => option.value === value)) field.value = value;
}
