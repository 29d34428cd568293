import type { RecognitionFileReading } from './collector';
import type { ReadOptions, ReadProgress } from './read';
import type { RecognitionZone } from './stamps';

/** What the reading thread is asked. */
export interface ReadRequest {
  file: Blob;
  zone?: RecognitionZone;
}

/** How far the thread is, then the reading or a French text; an empty one for a failure of the browser. */
export type ReadReply = { progress: ReadProgress } | { result: RecognitionFileReading } | { failure: string };

const unreadable = 'Lecture du fichier impossible. Sélectionne-le de nouveau.';

/** Reads a candle file beside the live market, in a thread that ends with the reading or with the signal. */
export async function readRecognitionFileInThread(
  file: Blob,
  { zone, signal, progress }: ReadOptions = {},
): Promise<RecognitionFileReading> {
  signal?.throwIfAborted();
  const thread = new Worker(new URL('./read-thread.ts', import.meta.url), { type: 'module' });
  const ended = new AbortController();
  try {
    return await new Promise((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason), { signal: ended.signal });
      thread.onerror = () => reject(new Error(unreadable));
      thread.onmessage = ({ data }: MessageEvent<ReadReply>) => {
        if ('progress' in data) progress?.(data.progress);
        else if ('result' in data) resolve(data.result);
        else reject(new Error(data.failure || unreadable));
      };
      thread.postMessage({ file, zone } satisfies ReadRequest);
    });
  } finally {
    ended.abort();
    thread.onmessage = null;
    thread.terminate();
  }
}
