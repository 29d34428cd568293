import { after } from '../../shell/worker-clock';

/**
 * For how many ms a close keeps the next one back. One that hangs, perhaps at another broker, must not hold the trader
 * in his position, and each broker has its own guard against two.
 */
const longestHold = 3000;

/** Runs one close of the page at a time, at whichever broker: a second one would meet the same position. */
export function createOneClose() {
  const listeners: (() => void)[] = [];
  let current: object | undefined;
  function hold(next: object | undefined): void {
    current = next;
    for (const listener of listeners) listener();
  }
  return {
    busy: () => current !== undefined,
    /** Hears at once when a close starts and ends. */
    onChange: (listener: () => void) => void listeners.push(listener),
    /** Gives nothing while another has just begun. */
    async run<Result>(close: () => Promise<Result>): Promise<Result | undefined> {
      if (current) return undefined;
      const own = {};
      const free = () => current === own && hold(undefined);
      hold(own);
      const cancel = after(longestHold, free);
      try {
        return await close();
      } finally {
        cancel();
        free();
      }
    },
  };
}

/** The one close of a page. */
export type OneClose = ReturnType<typeof createOneClose>;
