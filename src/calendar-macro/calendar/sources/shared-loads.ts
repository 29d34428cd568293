interface Load<Value> {
  result: Promise<Value>;
  control: AbortController;
  waiting: number;
}

/**
 * Loads that several readers ask for at the same time run once. A reader that gives up fails alone; a load that nobody
 * waits for any more is cancelled.
 */
export function createSharedLoads<Value>() {
  const loads = new Map<string, Load<Value>>();

  function begin(key: string, run: (signal: AbortSignal) => Promise<Value>): Load<Value> {
    const control = new AbortController();
    const load = { control, waiting: 0, result: run(control.signal) };
    const forget = () => {
      if (loads.get(key) === load) loads.delete(key);
    };
    loads.set(key, load);
    load.result.then(forget, forget);
    return load;
  }

  return {
    /** Waits for the load under a key, which `run` starts unless it is under way. */
    join(key: string, run: (signal: AbortSignal) => Promise<Value>, signal?: AbortSignal): Promise<Value> {
      signal?.throwIfAborted();
      const load = loads.get(key) ?? begin(key, run);
      load.waiting++;
      if (!signal) return load.result;
      return new Promise((resolve, reject) => {
        const leave = () => {
          reject(signal.reason);
          if (--load.waiting) return;
          if (loads.get(key) === load) loads.delete(key);
          load.control.abort(signal.reason);
        };
        signal.addEventListener('abort', leave, { once: true });
        load.result.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave));
      });
    },
    cancelAll(): void {
      for (const { control } of loads.values()) control.abort();
      loads.clear();
    },
  };
}
