import { whole } from './formats';

/** The "s" of what is counted: French begins the plural at two. */
export const plural = (count: number): string => (Math.abs(count) < 2 ? '' : 's');

/** A count with what it counts, which is given in the singular: "1 bougie clôturée", "1 200 bougies clôturées". */
export function counted(count: number, words: string): string {
  const isPlural = plural(count) !== '';
  return `${whole(count)} ${isPlural ? words.replace(/\p{L}+(?<![sxz])(?!\p{L})/gu, '$&s') : words}`;
}

/** "de" before a name: "de mars", "d’avril". */
export const of = (name: string): string => (/^[aeiouàâéèêîôœ]/i.test(name) ? `d’${name}` : `de ${name}`);
