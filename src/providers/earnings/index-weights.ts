import { ndxConstituents, ndxRosterDate, ndxWeightStorageKey } from '../../market-time/nasdaq-roster';
import { sessionClock } from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';

/** A company's share of the index in per cent, and the New York date of that weight. */
export interface IndexWeight {
  weight?: number;
  date: string;
}

const rosterWeights = new Map(ndxConstituents.map(([symbol, , weight]) => [symbol, weight]));

/** Follows the observed weights of the index; until there are some, those of the built-in roster hold. */
export function createIndexWeights(area: StorageArea, changed: () => void): (symbol: string) => IndexWeight {
  let observed: { weights: Map<string, number>; date: string } | undefined;

  function take(stored: unknown): void {
    const { entries, time } = (stored ?? {}) as { entries?: [string, number][]; time?: number };
    observed =
      Array.isArray(entries) && Number.isFinite(time)
        ? { weights: new Map(entries), date: sessionClock(time!).date }
        : undefined;
    changed();
  }
  area.onChanged.addListener(({ [ndxWeightStorageKey]: change }) => change && take(change.newValue));
  void area.get(ndxWeightStorageKey).then(
    ({ [ndxWeightStorageKey]: stored }) => stored && take(stored),
    () => {},
  );

  return symbol => {
    const weight = observed?.weights.get(symbol);
    return Number.isFinite(weight)
      ? { weight, date: observed!.date }
      : { weight: rosterWeights.get(symbol), date: ndxRosterDate };
  };
}
