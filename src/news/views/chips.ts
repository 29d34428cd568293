import { html, type TemplateResult } from 'lit-html';
import { ref } from 'lit-html/directives/ref.js';
import { renderNewsTone } from '../article/tone';
import { renderNewsRating } from '../ranking/importance';
import type { NewsRating, NewsTone } from '../types';

/** The tones in the order of their columns. */
export const newsTones: readonly NewsTone[] = ['bull', 'bear', 'neutral'];

const drawn = (draw: (node: HTMLElement) => void) =>
  html`<span ${ref(node => node && draw(node as HTMLElement))}></span>`;

/** The stars of a rating, for a list. */
export const ratingChip = (rating: NewsRating): TemplateResult =>
  drawn(node => renderNewsRating(node, rating));

/** The label of a tone, for a list. */
export const toneChip = (tone: NewsTone): TemplateResult =>
  drawn(node => node.dataset.tone === tone || renderNewsTone(node, tone));
