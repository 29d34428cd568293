import type { Bar } from '../../market-time/types';
import { untilAborted } from '../../shell/abortable';
import type { ArchiveRequest } from './aggregate';

/** Reads the trader's files into bars. */
export type ReadBars = (
  request: ArchiveRequest,
  signal: AbortSignal,
  progress: (percent: number) => void,
) => Promise<Bar[]>;

type Reply = { percent: number } | { bars: Bar[] } | { failure: string };

const inThread: ReadBars = async (request, signal, progress) => {
  signal.throwIfAborted();
  const thread = new Worker(new URL('./aggregate-thread.ts', import.meta.url), { type: 'module' });
  const answer = new Promise<Bar[]>((resolve, reject) => {
    thread.onerror = () => reject(new Error('La lecture des fichiers n’a pas pu démarrer.'));
    thread.onmessage = ({ data }: MessageEvent<Reply>) => {
      if ('percent' in data) progress(data.percent);
      else if ('bars' in data) resolve(data.bars);
      else reject(new Error(data.failure));
    };
    thread.postMessage(request);
  });
  return untilAborted(answer, signal).finally(() => thread.terminate());
};

/** Reads in a worker, one unit after the other: an idea asks for many at once, and the market needs a core too. */
export function createThreadReader(): ReadBars {
  let queue: Promise<unknown> = Promise.resolve();
  return (...job) => {
    const turn = queue.then(() => inThread(...job));
    queue = turn.catch(() => {});
    return turn;
  };
}
