import type { Contract } from '../../feeds/types';

/** The small and the large contract of one market; "ENQ" is what VevozudU calls the large Nasdaq-100 future. */
const families: Readonly<Record<string, readonly string[]>> = {
  ES: ['ES', 'MES'],
  YM: ['YM', 'MYM'],
  GC: ['GC', 'MGC'],
  CL: ['CL', 'MCL'],
  NQ: ['NQ', 'MNQ', 'ENQ'],
};

const familyOf = new Map(
  Object.entries(families).flatMap(([family, roots]) => roots.map(root => [root, family] as const)),
);

/** The market that a symbol, a symbol id or a label stands for; an unknown one is a market of its own. */
export function correlationFamily(value: string): string {
  const root = value
    .toUpperCase()
    .slice(value.lastIndexOf('.') + 1)
    .replace(/[FGHJKMNQUVXZ]\d{1,4}$/, '');
  return familyOf.get(root) ?? root;
}

/** How a known market is written: "ES / MES". */
export function familyLabel(family: string): string | undefined {
  return families[family]?.slice(0, 2).join(' / ');
}

/** The product of a contract, without its expiry. */
export function contractSymbol({ symbolId, name }: Pick<Contract, 'symbolId' | 'name'>): string {
  return symbolId ? symbolId.slice(symbolId.lastIndexOf('.') + 1) : name.replace(/[FGHJKMNQUVXZ]\d+$/i, '');
}
