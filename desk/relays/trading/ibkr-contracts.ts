/*
 * Describes instruments as IBKR contract rows and remembers them by `conId`, so that later orders
 * can name a contract by that number. A contract must go through `resolve` before `byId` finds it.
 */
import { type IbkrContractRow, nearestYear } from '../../../src/feeds/relays/ibkr-contracts';
import type { RelayMarket } from './market';

/**
 * The month codes of futures, January to December, so the index is the month counted from 0.
 */
const letters = 'FGHJKMNQUVXZ';

/** The contracts that the IBKR relay has resolved. */
export function createResolvedContracts(market: RelayMarket) {
  const known = new Map<number, IbkrContractRow>();

  function resolve(asked: string): IbkrContractRow | undefined {
    const instrument = market.find(asked);
    if (!instrument) return undefined;
    const { conId, exchange, tickSize, multiplier, kind, contract } = instrument;
    const row: IbkrContractRow = {
      conId,
      exchange,
      tickSize,
      symbol: contract,
      secType: 'STK',
      currency: 'USD',
    };
    if (kind !== 'stock') {
      // "MNQU5" splits into "MNQ", "U" and "5".
      const [, root, letter, digits] = /^(.+)([A-Z])(\d+)$/.exec(contract)!;
      const year = nearestYear(digits, new Date(market.now()).getUTCFullYear());
      const month = letters.indexOf(letter);
      // The third Friday lies between the 15th and the 21st. September 2025 begins on a Monday
      // (1): 15 + 11 % 7 = 19.
      const thirdFriday = 15 + ((12 - new Date(Date.UTC(year, month, 1)).getUTCDay()) % 7);
      const contractMonth = `${year}${String(month + 1).padStart(2, '0')}`;
      Object.assign(row, { secType: 'FUT', root, expiry: `${contractMonth}${thirdFriday}` });
      Object.assign(
        row,
        kind === 'micro' ? { contractMonth, multiplier } : { symbol: root + letter + (year % 10) },
      );
    }
    known.set(conId, row);
    return row;
  }
  // Makes the leading contracts known from the start, before anyone has asked for them.
  for (const symbol of [market.mnq, market.nq]) resolve(symbol);

  return {
    resolve,
    byId: (conId: unknown) => known.get(conId as number),
    /** NQ and MNQ of a month, given as YYYYMM. */
    ofMonth(month: string | null): Record<string, IbkrContractRow> {
      // "202509" gives letter 8, "U", and "25", so the contracts sought are NQU25 and MNQU25.
      const suffix = `${letters[Number(month?.slice(4)) - 1]}${month?.slice(2, 4)}`;
      const rows = ['NQ', 'MNQ'].flatMap(root => resolve(root + suffix) ?? []);
      return Object.fromEntries(rows.map(row => [row.root, row]));
    },
  };
}

export type ResolvedContracts = ReturnType<typeof createResolvedContracts>;
