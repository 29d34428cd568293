import type { Bar } from '../../market-time/types';
import { runInThread } from '../../shell/run-in-thread';
import type { ArchiveRequest } from './aggregate';

/** Reads the trader's files into bars. */
export type ReadBars = (
  request: ArchiveRequest,
  signal: AbortSignal,
  progress: (percent: number) => void,
) => Promise<Bar[]>;

const inThread: ReadBars = (request, signal, progress) =>
  runInThread(
    () => new Worker(new URL('./aggregate-thread.ts', import.meta.url), { type: 'module' }),
    request,
    { signal, progress, otherwise: 'La lecture des fichiers n’a pas pu démarrer.' },
  );

/** Reads in a worker, one unit after the other: an idea asks for many at once, and the market needs a core too. */
export function createThreadReader(): ReadBars {
  let queue: Promise<unknown> = Promise.resolve();
  return (...job) => {
    const turn = queue.then(() => inThread(...job));
    queue = turn.catch(() => {});
    return turn;
  };
}
