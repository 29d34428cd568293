import { fieldsOf } from '../../shell/values/records';

/** One symbol of a cTrader account. */
export interface CTraderSymbol {
  id: string;
  symbol: string;
  description: string;
  /** Decimals of its prices. */
  digits?: number;
}

/** A count of decimals that a price can have; nothing for any other value. */
export const priceDigits = (digits: unknown): number | undefined =>
  typeof digits === 'number' && Number.isInteger(digits) && digits >= 0 && digits <= 10 ? digits : undefined;

/** The usable symbols of the relay's list, each once. */
export function readSymbols(rows: unknown): CTraderSymbol[] {
  const symbols = new Map<string, CTraderSymbol>();
  for (const row of Array.isArray(rows) ? rows : []) {
    const { id, symbol, description, digits } = fieldsOf(row);
    if (typeof id !== 'string' || !id || typeof symbol !== 'string' || !symbol.trim() || symbols.has(id))
      continue;
    const about = typeof description === 'string' ? description : '';
    symbols.set(id, { id, symbol, description: about, digits: priceDigits(digits) });
  }
  return [...symbols.values()];
}

/** The symbols whose name or description holds what the trader typed. */
export function matchingSymbols(symbols: readonly CTraderSymbol[], search: string): CTraderSymbol[] {
  const filter = search.trim().toLowerCase();
  return symbols.filter(({ symbol, description }) =>
    `${symbol} ${description}`.toLowerCase().includes(filter),
  );
}

/** A symbol as the list names it. */
export const symbolLabel = ({ symbol, description }: CTraderSymbol): string =>
  description && description !== symbol ? `${symbol} · ${description}` : symbol;
