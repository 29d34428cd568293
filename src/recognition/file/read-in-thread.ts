import { runInThread } from '../../shell/run-in-thread';
import type { RecognitionFileReading } from './collector';
import type { ReadOptions, ReadProgress } from './read';
import type { RecognitionZone } from './stamps';

/** What the reading thread is asked. */
export interface ReadRequest {
  file: Blob;
  zone?: RecognitionZone;
}

/** Reads a candle file beside the live market, in a thread that ends with the reading or with the signal. */
export const readRecognitionFileInThread = (
  file: Blob,
  { zone, signal, progress }: ReadOptions = {},
): Promise<RecognitionFileReading> =>
  runInThread<RecognitionFileReading, ReadProgress>(
    () => new Worker(new URL('./read-thread.ts', import.meta.url), { type: 'module' }),
    { file, zone } satisfies ReadRequest,
    { signal, progress, otherwise: 'Lecture du fichier impossible. Sélectionne-le de nouveau.' },
  );
