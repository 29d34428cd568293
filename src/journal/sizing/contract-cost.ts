import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import type { SizedContract, SizingSettings } from './types';

/** US dollars that one contract costs when it loses so many points, round trip included; not a number without a value. */
export function contractCost(
  contract: SizedContract | undefined,
  points: number,
  { commission, slippageTicks }: Pick<SizingSettings, 'commission' | 'slippageTicks'>,
): number {
  const pointValue = dollarsPerPoint(contract) ?? Number.NaN;
  return points * pointValue + (commission + slippageTicks * (contract?.tickSize ?? 0) * pointValue);
}
