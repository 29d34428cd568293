/** A piece of work that many ask for and that runs once for all of them. */
export interface Pass {
  /** Asks for a run: it comes `delay` ms after the first request of a burst, later requests don't push it back. */
  request(): void;
  /** Drops a pending run and runs at once. */
  runNow(): void;
}

/**
 * Makes a coalesced pass over `run`. A request made during a run brings another one. Before a run that was asked for,
 * `prepare` is called in one task after the other for as long as it finds work to take off that run.
 */
export function createPass(run: () => void, delay: number, prepare?: () => boolean | undefined): Pass {
  let pending: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => {
    clearTimeout(pending);
    pending = undefined;
  };
  const runNow = () => {
    cancel();
    run();
  };
  const runPrepared = () => {
    if (prepare?.()) pending = setTimeout(runPrepared);
    else runNow();
  };
  return {
    request() {
      pending ??= setTimeout(runPrepared, delay);
    },
    runNow,
  };
}
