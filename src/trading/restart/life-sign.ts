import { withLock } from '../../shell/locks';

/** How windows know of each other's end, whatever caused it. */
export interface LifeSign {
  /** Shows that the window of this id runs, for as long as it does. */
  give(id: string): void;
  /** The window of this id has ended. With a patience in ms it may still be ending. */
  hasEnded(id: string, patience?: number): Promise<boolean>;
}

const nameOf = (id: string) => `quorvantelis-window-${id}`;

/** A window holds a lock that the browser takes back with the window, also after a crash. */
export const lockedLifeSign: LifeSign = {
  give: id => void withLock(nameOf(id), () => new Promise<never>(() => {})),
  async hasEnded(id, patience) {
    const wait = patience ? { signal: AbortSignal.timeout(patience) } : { whenTaken: () => false };
    return withLock<boolean>(nameOf(id), () => true, wait).catch(() => false);
  },
};
