/** What may name an instrument: a symbol, or a record that carries one. */
export type NamedContract = string | { name?: string; symbol?: string; root?: string };

/** The root of an NQ symbol: the archive holds NQ and serves MNQ as a reference of its prices. */
export type NqRoot = 'NQ' | 'MNQ';

// An exchange, a slash, the root, then a delivery month with its year or the sign of a continuous series.
const nqSymbol = /^(?:[a-z]\w*:)?\/?(MNQ|ENQ|NQ)(?:[FGHJKMNQUVXZ]\d{1,4}|[12]!?|!)?$/i;

/** Tells NQ from MNQ; nothing for any other instrument, also for a description that only mentions the NQ. */
export function nqHistoryRoot(contract: NamedContract | null | undefined): NqRoot | undefined {
  const names =
    typeof contract === 'string' ? [contract] : [contract?.name, contract?.symbol, contract?.root];
  for (const name of names) {
    const root = typeof name === 'string' && nqSymbol.exec(name.trim())?.[1].toUpperCase();
    if (root) return root === 'MNQ' ? 'MNQ' : 'NQ';
  }
  return undefined;
}

/** Whether the NQ archive covers an instrument. */
export const isNqHistoryContract = (contract: NamedContract | null | undefined): boolean =>
  nqHistoryRoot(contract) !== undefined;
