/** For how many ms an open position may go without the watch of its limits before the trader hears of it. */
export const limitPatience = 10_000;

/** What is known of the watch over an account's limits. */
export interface LimitReach {
  /** The trader counts on it. */
  isWanted: boolean;
  /** The account can be read, and its limits be judged. */
  isReached: boolean;
  /** As far as the last read tells, limits guard an open position. */
  isGuarded: boolean;
}

/** When limits were last seen to guard an open position; nothing while there is none to guard. */
export function lastGuarded(
  before: number | undefined,
  { isWanted, isReached, isGuarded }: LimitReach,
  now: number,
): number | undefined {
  if (!isWanted || (isReached && !isGuarded)) return undefined;
  return isReached ? now : before;
}
