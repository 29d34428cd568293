import type { PlayedClock } from '../page/clock';

/** The file of the packed extension through which its workers start. */
export const threadFile = 'played-thread.js';

/** What that file is told in its address. */
export interface ThreadOrder {
  script: string;
  clock: PlayedClock;
  /** The lock that must be free before the script starts. */
  after?: string;
}

/**
 * Lets the workers of an extension's page live in the played moment; the archive's starts once `archiveLock` is free.
 * An extension runs no script that isn't one of its files, so the desk's page can't lend its way here.
 */
export function playExtensionThreads(clock: PlayedClock, archiveLock: string): void {
  globalThis.Worker = new Proxy(Worker, {
    construct(target, [url, options]: [string | URL, WorkerOptions?]) {
      const script = new URL(url, location.href).href;
      const after = script.includes('archive-thread') ? archiveLock : undefined;
      const order = JSON.stringify({ script, clock, after } satisfies ThreadOrder);
      return new target(`/${threadFile}?${new URLSearchParams({ order })}`, options);
    },
  });
}
