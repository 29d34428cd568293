import { collector, type RecognitionFileReading } from './collector';
import { csvParser } from './delimited';
import { jsonParser } from './json';
import type { RecordParser } from './record';
import type { RecognitionZone } from './stamps';

/** How far a reading is: bytes read, bytes in all, candles accepted. */
export interface ReadProgress {
  read: number;
  total: number;
  rows: number;
}

/** How a file is read, watched and stopped. */
export interface ReadOptions {
  zone?: RecognitionZone;
  signal?: AbortSignal;
  progress?(progress: ReadProgress): void;
}

const reportEveryMs = 150;

async function* chunks(file: Blob, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
  const reader = file.stream().getReader();
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      signal?.throwIfAborted();
      if (done) return;
      yield value;
    }
  } finally {
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}

/** Reads a candle file of any size piece by piece. It is long work: the page calls `readRecognitionFileInThread`. */
export async function readRecognitionFile(
  file: Blob,
  { zone, signal, progress }: ReadOptions = {},
): Promise<RecognitionFileReading> {
  const candles = collector(zone);
  const decoder = new TextDecoder();
  let parser: RecordParser | undefined;
  let read = 0;
  let reportedAt = -Infinity;

  function feed(piece: string): void {
    const text = parser ? piece : piece.trimStart();
    if (!text) return;
    parser ??= (/^[[{]/.test(text) ? jsonParser : csvParser)(candles.add);
    parser.feed(text);
  }

  function report(): void {
    reportedAt = performance.now();
    progress?.({ read, total: file.size, rows: candles.count });
  }

  for await (const bytes of chunks(file, signal)) {
    read += bytes.length;
    feed(decoder.decode(bytes, { stream: true }));
    if (performance.now() - reportedAt > reportEveryMs) report();
  }
  feed(decoder.decode());
  if (!parser) throw new Error('Le fichier est vide.');
  parser.finish();
  report();
  return candles.finish();
}
