import { untilAborted } from './abortable';

/** What a thread says of its one job: how far it is, then the result or a French text. */
export type ThreadReply<Result = unknown, Step = number> =
  { progress: Step } | { result: Result } | { failure: string };

/** How a job is followed. */
export interface ThreadJob<Step> {
  signal?: AbortSignal;
  progress?(step: Step): void;
  /** Said when the browser can't start the thread or take its answer in, and when the thread has no text of its own. */
  otherwise: string;
}

/** Gives a job to a thread of its own, which ends with it or with the signal. */
export async function runInThread<Result, Step = number>(
  start: () => Worker,
  job: unknown,
  { signal, progress, otherwise }: ThreadJob<Step>,
): Promise<Result> {
  signal?.throwIfAborted();
  const thread = start();
  const answer = new Promise<Result>((resolve, reject) => {
    const fail = (text = otherwise) => reject(new Error(text));
    thread.onerror = thread.onmessageerror = () => fail();
    thread.onmessage = ({ data }: MessageEvent<ThreadReply<Result, Step>>) => {
      if ('progress' in data) progress?.(data.progress);
      else if ('result' in data) resolve(data.result);
      else fail(data.failure || undefined);
    };
    thread.postMessage(job);
  });
  try {
    return await (signal ? untilAborted(answer, signal) : answer);
  } finally {
    // What it had already sent is nobody's any more.
    thread.onmessage = null;
    thread.terminate();
  }
}
