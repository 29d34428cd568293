import { globexBounds } from '../../market-time/time/clock';

/** A computer's clock is mostly wrong by less, and the broker may take a moment for its change of day. */
const margin = 5000;

/** Whether a daily result that was read at `readAt` is that of today: the loss of the day before must not end a new day. */
export function isTodaysResult(readAt: number, now: number): boolean {
  const { start } = globexBounds(now);
  return readAt >= start + margin && globexBounds(readAt).start === start;
}

/** The result of a day that has just begun, until a read can tell it: nothing yet, unless a position is open. */
export const firstResult = (isFlat: boolean, now: number): 0 | undefined =>
  isFlat && now < globexBounds(now).start + 2 * margin ? 0 : undefined;
