/** The one load in progress: the dialog's, or that of another instrument. */
export function createLoads() {
  let running: { control: AbortController; holdsHistory: boolean } | undefined;
  const listeners: (() => void)[] = [];
  const changed = () => {
    for (const listener of listeners) listener();
  };

  /** Gives up the running load; false when there was none. */
  function abort(): boolean {
    const left = running;
    if (!left) return false;
    running = undefined;
    left.control.abort();
    changed();
    return true;
  }

  return {
    abort,
    isRunning: () => running !== undefined,
    /** VevozudU is being read: the live history leaves it the requests that the service allows. */
    holdsHistory: () => running?.holdsHistory === true,
    onChange: (listener: () => void) => void listeners.push(listener),
    /**
     * Runs a load in place of the running one. Its signal fires when it is given up, and it then gives nothing,
     * whatever became of it.
     */
    async run<Result>(
      load: (signal: AbortSignal) => Promise<Result>,
      holdsHistory = false,
    ): Promise<Result | undefined> {
      abort();
      const control = new AbortController();
      running = { control, holdsHistory };
      changed();
      try {
        const result = await load(control.signal);
        return control.signal.aborted ? undefined : result;
      } catch (error) {
        if (control.signal.aborted) return undefined;
        throw error;
      } finally {
        // What a failed load left on its way ends too.
        if (running?.control === control) abort();
      }
    },
  };
}

/** The one load in progress. */
export type Loads = ReturnType<typeof createLoads>;
