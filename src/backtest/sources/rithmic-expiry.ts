import { canonicalReplayContract } from '../../replay/data/replay-contract';
import { tickFileContract } from '../../replay/data/ticks/tick-line';

/** One contract month: NQ2026Z, of the root NQ, which Rithmic calls NQZ6. */
export interface Expiry {
  contract: string;
  root: 'NQ' | 'MNQ';
  symbol: string;
}

/** Reads a text such as MNQZ2026 or NQZ6; a short year is the one nearest to a time. */
export function parseRithmicExpiry(value: string, reference: number): Expiry | undefined {
  const [, root, letter, year] = /^(MNQ|NQ)([HMUZ])(\d{1,4})$/.exec(value.trim().toUpperCase()) ?? [];
  const contract = root && canonicalReplayContract(root + year + letter, reference);
  if (!contract) return undefined;
  return { contract, root: root === 'MNQ' ? 'MNQ' : 'NQ', symbol: root + letter + contract.at(-2) };
}

/** Whether the name of a file begins with a contract month, given in its one spelling. */
export function isNamedFor(name: string, contract: string): boolean {
  const midYear = Date.UTC(Number(contract.slice(-5, -1)), 5, 1);
  return canonicalReplayContract(tickFileContract(name), midYear) === contract;
}
