import { putCallRatio } from '../../../brokers/options/prices';
import type { StockOptionContract } from './contracts';

/** The two legs at one strike. */
export interface StrikeRow {
  strike: number;
  call?: StockOptionContract;
  put?: StockOptionContract;
}

/** The strikes around a price, with what puts weigh against calls among them. */
export interface StockOptionSlice {
  rows: StrikeRow[];
  /** What the sample is centred on, in words. */
  basis: string;
  center?: number;
  volume: { pairs: number; ratio?: number };
  oi: { pairs: number; ratio?: number };
  contracts: number;
}

/** How many strikes a sample may hold. */
export const strikeCounts: readonly number[] = [3, 5, 9, 15, 30];

function centerOf(rows: readonly StrikeRow[], reference = 0): Pick<StockOptionSlice, 'basis' | 'center'> {
  if (reference > 0) return { basis: 'prix de référence', center: reference };
  const offHalf = ({ call }: StrikeRow) => Math.abs((call?.delta ?? 0) - 0.5);
  const [even] = rows.filter(row => row.put && offHalf(row) < 0.5).sort((a, b) => offHalf(a) - offHalf(b));
  return even
    ? { basis: 'strike du call le plus proche de delta 0,50', center: even.strike }
    : { basis: 'activité' };
}

function ratioOver(rows: readonly StrikeRow[], figure: 'volume' | 'open_interest') {
  const pairs = rows.filter(({ call, put }) => call?.[figure] !== undefined && put?.[figure] !== undefined);
  const sum = (leg: 'call' | 'put') => pairs.reduce((total, row) => total + row[leg]![figure]!, 0);
  return { pairs: pairs.length, ratio: putCallRatio(sum('put'), sum('call')) };
}

/** A sample of a chain: around the reference, else around the even call, else where most was traded. */
export function stockOptionSlice(
  contracts: readonly StockOptionContract[],
  { reference, strikes = 9 }: { reference?: number; strikes?: number } = {},
): StockOptionSlice {
  const byStrike = new Map<number, StrikeRow>();
  for (const contract of contracts) {
    const { strike, type } = contract;
    byStrike.set(strike, { ...byStrike.get(strike), strike, [type]: contract });
  }
  const all = [...byStrike.values()];
  const { basis, center } = centerOf(all, reference);
  const rank = ({ strike, call, put }: StrikeRow) =>
    center ? Math.abs(strike - center) : -(call?.volume ?? 0) - (put?.volume ?? 0);
  const rows = all
    .sort((a, b) => rank(a) - rank(b))
    .slice(0, strikeCounts.includes(strikes) ? strikes : 9)
    .sort((a, b) => a.strike - b.strike);
  const ratios = { volume: ratioOver(rows, 'volume'), oi: ratioOver(rows, 'open_interest') };
  return { rows, basis, center, ...ratios, contracts: contracts.length };
}
