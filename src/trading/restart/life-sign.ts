import { withLock } from '../../shell/locks';

const nameOf = (id: string) => `quorvantelis-window-${id}`;

/**
 * How windows know of each other's end, whatever caused it: each holds a lock that the browser takes back with the window,
 * also after a crash.
 */
export const lockedLifeSign = {
  /** Shows that the window of this id runs, for as long as it does. */
  give: (id: string): void => void withLock(nameOf(id), () => new Promise<never>(() => {})),
  /** The window of this id has ended. With a patience in ms it may still be ending. */
  async hasEnded(id: string, patience?: number): Promise<boolean> {
    const wait = patience ? { signal: AbortSignal.timeout(patience) } : { whenTaken: () => false };
    return withLock<boolean>(nameOf(id), () => true, wait).catch(() => false);
  },
};

/** What a window needs to know of the others' end. */
export type LifeSign = typeof lockedLifeSign;
