import { searchText } from '../../shell/values/search-text';

/** The words of a text in lower case and without accents, one blank between them. */
export function normalWords(text: string): string {
  return searchText(text)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();
}

/** A pattern for one of some alternatives as whole words. */
export const anyOf = (alternatives: string): string => `\\b(?:${alternatives})\\b`;

/** A pattern for some words that others follow within so many characters. */
export const followedBy = (first: string, distance: number, second: string): string =>
  `${anyOf(first)}.{0,${distance}}${anyOf(second)}`;

/** Finds one of some patterns, in any case. */
export const either = (...patterns: string[]): RegExp => new RegExp(patterns.join('|'), 'is');
