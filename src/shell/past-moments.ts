import { steadyNow } from './steady-clock';

/**
 * Makes what reads the stored moments at which something happened. None of them lies ahead: one that does is from before
 * a clock was set back, or from a window that still counts by the old one, and it counts as the moment at which this
 * window first found it.
 */
export function createPastMoments(now: () => number = steadyNow): (stored: number) => number {
  const found = new Map<number, number>();
  return stored => {
    const first = found.get(stored);
    if (first !== undefined) return first;
    const moment = now();
    if (stored <= moment) return stored;
    found.set(stored, moment);
    return moment;
  };
}
