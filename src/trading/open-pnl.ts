import type { Contract } from '../feeds/types';
import { dollarsPerPoint } from '../market-time/levels/price-grid';

/** What a position (negative when short) is worth at a price, in USD before costs; nothing when a figure is missing. */
export function positionPnl(
  quantity: number,
  average: number,
  price: number | undefined,
  contract: Pick<Contract, 'tickSize' | 'tickValue'> | undefined,
): number | undefined {
  const pnl = ((price ?? Number.NaN) - average) * quantity * (dollarsPerPoint(contract) ?? Number.NaN);
  // A short at its entry price would otherwise show "-0".
  return Number.isFinite(pnl) ? pnl + 0 : undefined;
}
