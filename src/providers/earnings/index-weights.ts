import { ndxConstituents, ndxRosterDate } from '../../market-time/nasdaq-roster';
import { sessionClock } from '../../market-time/time/clock';
import { followObservedWeights } from '../../news/observed-weights';
import type { StorageArea } from '../../shell/host';

/** A company's share of the index in per cent, and the New York date of that weight. */
export interface IndexWeight {
  weight?: number;
  date: string;
}

const rosterWeights = new Map(ndxConstituents.map(([symbol, , weight]) => [symbol, weight]));

/** Follows the observed weights of the index; until there are some, those of the built-in roster hold. */
export function createIndexWeights(area: StorageArea, changed: () => void): (symbol: string) => IndexWeight {
  let observed: { weights: ReadonlyMap<string, number>; date: string } | undefined;
  followObservedWeights(area, found => {
    observed =
      found?.time === undefined ? undefined : { weights: found.weights, date: sessionClock(found.time).date };
    changed();
  });

  return symbol => {
    const weight = observed?.weights.get(symbol);
    return Number.isFinite(weight)
      ? { weight, date: observed!.date }
      : { weight: rosterWeights.get(symbol), date: ndxRosterDate };
  };
}
