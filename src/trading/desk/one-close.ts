import { after } from '../../shell/worker-clock';

/**
 * For how many ms a close keeps the next one back. One that hangs, perhaps at another broker, must not hold the trader
 * in his position, and each broker has its own guard against two.
 */
const longestHold = 3000;

interface Close {
  account: unknown;
}

/** Runs one close of the chart's account at a time, at whichever broker: a second one would meet the same position. */
export function createOneClose(chartAccount: () => unknown) {
  const listeners: (() => void)[] = [];
  let current: Close | undefined;
  const busy = () => current !== undefined && current.account === chartAccount();
  function hold(next: Close | undefined): void {
    current = next;
    for (const listener of listeners) listener();
  }
  return {
    busy,
    /** Hears at once when a close starts and ends. */
    onChange: (listener: () => void) => void listeners.push(listener),
    /** Gives nothing while another has just begun. */
    async run<Result>(close: () => Promise<Result>): Promise<Result | undefined> {
      if (busy()) return undefined;
      const own = { account: chartAccount() };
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
