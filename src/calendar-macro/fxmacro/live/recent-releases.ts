import { isNumber } from '../answer-values';
import type { FxScheduledEvent } from './calendar-records';

/** What was published in the last half hour: a text that changes with every new or corrected value, and its series. */
export function recentReleases(
  events: readonly FxScheduledEvent[],
  now: number,
): { signature: string; indicators: string[] } | undefined {
  const recent = events.filter(
    ({ time = 0, actual, cancelled }) =>
      !cancelled && isNumber(actual) && time <= now && time >= now - 1_800_000,
  );
  if (!recent.length) return undefined;
  return {
    signature: JSON.stringify(
      recent.map(({ id, actual, actualKnownAt, knownAt }) => [id, actual, actualKnownAt ?? knownAt]),
    ),
    indicators: [...new Set(recent.map(({ indicator }) => indicator))],
  };
}
