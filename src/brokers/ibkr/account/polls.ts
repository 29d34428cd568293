import { after } from '../../../shell/worker-clock';

/** What repeated reads need. */
export interface PollServices {
  /** Reads once. `isCurrent` turns false when a later run has begun: its answer then counts no more. */
  readOnce(isCurrent: () => boolean): Promise<void>;
  /** How long in ms the next read waits; nothing ends the run. */
  nextWait(): number | undefined;
}

/** Reads again and again, in one run at a time. */
export function createPolls({ readOnce, nextWait }: PollServices) {
  /** Rises with every new run and every halt: what belongs to an older one is dropped. */
  let generation = 0;
  let cancel = () => {};

  async function run(own: number): Promise<void> {
    cancel();
    const isCurrent = () => own === generation;
    await readOnce(isCurrent);
    // Whoever heard of the change may have begun a new run, whose next read this one would cancel.
    const wait = isCurrent() ? nextWait() : undefined;
    if (wait !== undefined) cancel = after(wait, () => void run(own));
  }

  return {
    /** Begins a new run at once. */
    now: (): void => void run(++generation),
    /** Ends the run. What comes back tells whether none has begun since. */
    halt(): () => boolean {
      cancel();
      const own = ++generation;
      return () => own === generation;
    },
    /** Goes on after a halt. */
    resume(wait: number): void {
      const own = generation;
      cancel = after(wait, () => void run(own));
    },
  };
}

/** The repeated reads of the accounts. */
export type Polls = ReturnType<typeof createPolls>;
