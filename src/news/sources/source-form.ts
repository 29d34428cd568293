import { html, render, type TemplateResult } from 'lit-html';

/** Adds the folding form of a source to the news section; nothing where that has no place for forms. */
export function addSourceForm(
  section: Element,
  title: string,
  content: TemplateResult,
): HTMLElement | undefined {
  const place = section.querySelector('[data-news-source-forms]');
  if (!place) return undefined;
  const form = place.appendChild(document.createElement('details'));
  form.className = 'news-source-form';
  render(html`<summary>${title}</summary>${content}`, form);
  return form;
}

/** A link to a page outside the workstation. */
export const siteLink = (address: string, text: string): TemplateResult =>
  html`<a href=${address} target="_blank" rel="noopener noreferrer">${text}</a>`;

/** The field of a form by its name. */
export const fieldOf = (form: HTMLFormElement, name: string): HTMLInputElement =>
  form.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
