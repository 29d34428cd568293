/** Runs one close of the page at a time, at whichever broker: a second one would meet the same position. */
export interface OneClose {
  /** Gives nothing while another runs. */
  run<Result>(close: () => Promise<Result>): Promise<Result | undefined>;
  busy(): boolean;
  /** Hears at once when a close starts and ends. */
  onChange(listener: () => void): void;
}

/** The one close of a page. */
export function createOneClose(): OneClose {
  const listeners: (() => void)[] = [];
  let isBusy = false;
  function setBusy(busy: boolean): void {
    isBusy = busy;
    for (const listener of listeners) listener();
  }
  return {
    busy: () => isBusy,
    onChange: listener => void listeners.push(listener),
    async run(close) {
      if (isBusy) return undefined;
      setBusy(true);
      try {
        return await close();
      } finally {
        setBusy(false);
      }
    },
  };
}
