import { percentages } from '../percentages';
import type { ConsensusUnit } from '../types';

/** Shares the weight among the units that have a direction, in whole per cents; the others have none of it. */
export function withShares<Unit extends ConsensusUnit>(units: readonly Unit[]): readonly Unit[] {
  const shares = percentages(
    units.filter(({ direction }) => Number.isFinite(direction)).map(({ key, weight }) => [key, weight]),
  );
  return units.map(unit => ({ ...unit, effective: (shares[unit.key] ?? 0) / 100 }));
}
