import { confirmedPullback } from '../../statistics/continuation/continuation';
import type { BiasStudy, ConfirmedPullback } from '../../statistics/types';
import type { CueAverage, JournalPlan } from '../../types';
import { candleFrameWindow } from '../../unit-window';

/** A pullback that may be traded now, with the averages that it touched. */
export interface ActivePullback extends ConfirmedPullback {
  averages: readonly CueAverage[];
}

/**
 * The pullback of a study's last bar during the bar after it, while it goes with the plan. `invalidated` keeps, by unit,
 * the start of the bar whose pullback the price has undone: it doesn't come back.
 */
export function activePullback(
  study: BiasStudy,
  { direction, strength }: Pick<JournalPlan, 'direction' | 'strength'>,
  price: number | undefined,
  now: number,
  invalidated: Map<string, number>,
): ActivePullback | undefined {
  const pullback = Number.isFinite(price) ? confirmedPullback(study) : undefined;
  if (!pullback) return undefined;
  const { key, bars, averages } = study;
  const { bar, level } = pullback;
  if ((price! - level) * pullback.direction <= 0) invalidated.set(key, bar.time);
  const isWanted = pullback.direction === direction && (strength === 'normal' || strength === 'strong');
  if (!isWanted || invalidated.get(key) === bar.time) return undefined;
  const end = candleFrameWindow(key, bars).endFor(bar);
  if (!(now >= end && now < end + (end - bar.time))) return undefined;
  return {
    ...pullback,
    averages: averages.flatMap(({ kind, period, values }) =>
      values[bars.length - 2] === level ? [{ family: kind, length: period, price: level }] : [],
    ),
  };
}
