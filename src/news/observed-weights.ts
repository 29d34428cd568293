import { ndxWeightStorageKey } from '../market-time/nasdaq-roster';
import type { StorageArea } from '../shell/host';
import { fieldsOf } from '../shell/values/records';
import type { IndexWeights } from './types';

/** The weights of the index as a window last read them, and when. */
export interface ObservedWeights {
  weights: IndexWeights;
  time?: number;
}

function observedIn(stored: unknown): ObservedWeights | undefined {
  const { entries, time } = fieldsOf(stored);
  if (!Array.isArray(entries)) return undefined;
  return {
    weights: new Map(entries.filter(Array.isArray) as [string, number][]),
    time: Number.isFinite(time) ? Number(time) : undefined,
  };
}

/** Tells the stored weights once they are read, and again whenever a window changes or removes them. */
export function followObservedWeights(
  area: StorageArea,
  take: (observed: ObservedWeights | undefined) => void,
): void {
  area.onChanged.addListener(
    ({ [ndxWeightStorageKey]: change }) => change && take(observedIn(change.newValue)),
  );
  void area.get(ndxWeightStorageKey).then(
    ({ [ndxWeightStorageKey]: stored }) => stored && take(observedIn(stored)),
    () => {},
  );
}
