/** A text as searches compare it: without accents, in lower case, without blanks around it. */
export function searchText(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().trim();
}
