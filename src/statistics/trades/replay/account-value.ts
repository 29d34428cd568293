import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import type { FillMark, PointValue, ReplayCosts } from '../../../trading/simulated/types';

/** How points become a result. Without a point value they stay points, and nothing is charged. */
export interface Valuation {
  unit: 'usd' | 'points';
  factor: number;
  /** The cost of one contract, in and out. */
  roundTrip: number;
}

/** The valuation of a contract under some costs. */
export function valuationOf(contract: PointValue | undefined, costs: ReplayCosts): Valuation {
  const factor = dollarsPerPoint(contract);
  return factor
    ? { unit: 'usd', factor, roundTrip: costs.commission + costs.fee }
    : { unit: 'points', factor: 1, roundTrip: 0 };
}

/** The result of an account at a price. An open contract is charged its whole round trip. */
export function accountValue(mark: FillMark, price: number, { factor, roundTrip }: Valuation) {
  const open = Math.abs(mark.size);
  const latent = open ? (mark.size * price - mark.basis) * factor - open * roundTrip : 0;
  return { latent, net: mark.realized * factor + latent - ((mark.executed - open) / 2) * roundTrip };
}
