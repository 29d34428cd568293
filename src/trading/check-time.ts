import { pause } from '../shell/abortable';

/** For how many ms the checks of a grouped entry may keep it back: the trader has seen another price since. */
const longestChecks = 5000;
/** For how many ms more an order that has passed them in time may wait for other windows of its account. */
const longestTurn = 1000;
/** How often the time is looked at while it stands still, in ms. */
const shortestLook = 100;

/** Why an entry doesn't leave once its checks have taken too long. */
export const tooSlow = (who: string): string => `${who} répond trop lentement : ordre non envoyé.`;

/** Starts the time that the checks of one entry have. */
export function startCheckTime() {
  let spent = 0;
  let since = performance.now();
  let asides = 0;
  let limit = longestChecks;
  const used = () => spent + (asides ? 0 : performance.now() - since);
  const isOver = () => used() >= limit;
  return {
    /** On this computer's clock. */
    startedAt: Date.now(),
    /** Nothing of the entry may leave any more. */
    isOver,
    /** Ends the checks: whether they have kept to the time is decided once for all accounts. */
    end(): boolean {
      if (isOver()) return false;
      limit = Math.max(limit, used() + longestTurn);
      return true;
    },
    /** Runs what doesn't count, as a question to the trader. For an entry that is given up nothing is asked. */
    async aside<Value>(work: () => Promise<Value>): Promise<Value> {
      if (isOver()) throw new Error(tooSlow('Un compte'));
      spent = used();
      asides++;
      try {
        return await work();
      } finally {
        asides--;
        since = performance.now();
      }
    },
    /** Waits until it is over, or fails when the signal ends the wait. */
    async over(signal: AbortSignal): Promise<void> {
      while (!isOver()) await pause(Math.max(shortestLook, limit - used()), signal);
    },
  };
}

/** The time of an entry's checks. */
export type CheckTime = ReturnType<typeof startCheckTime>;
