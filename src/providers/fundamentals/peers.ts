const placeholders = /^(?:n ?a|none|null|unknown|non classes?)$/;

/** The name of a sector, an industry or a company in its bare words; empty where it names none. */
export function classificationKey(text: unknown): string {
  const key = String(text ?? '')
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
  return placeholders.test(key) ? '' : key;
}

const shareClasses = new Map([
  ['GOOG', 'GOOGL'],
  ['FOX', 'FOXA'],
  ['NWS', 'NWSA'],
  ['FWONA', 'FWONK'],
  ['LSXMA', 'LSXMK'],
  ['LBTYA', 'LBTYK'],
  ['LBTYB', 'LBTYK'],
  ['LILA', 'LILAK'],
  ['LILAB', 'LILAK'],
]);

/** The same for all share classes of one company, so that it counts once among peers. */
export const issuerKey = (symbol: string): string =>
  shareClasses.get(symbol) ?? symbol.replace(/-[A-Z]$/, '');

/** The median of a sector says nothing with fewer companies. */
export const sectorMinimum = 5;
