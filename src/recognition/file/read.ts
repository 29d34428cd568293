import { collector, type RecognitionFileReading } from './collector';
import { contentReader } from './content';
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
  const content = contentReader(candles, zone);
  let read = 0;
  let reportedAt = -Infinity;

  function report(): void {
    reportedAt = performance.now();
    progress?.({ read, total: file.size, rows: candles.count });
  }

  for await (const bytes of chunks(file, signal)) {
    read += bytes.length;
    content.feed(bytes);
    if (performance.now() - reportedAt > reportEveryMs) report();
  }
  content.finish();
  report();
  return candles.finish();
}
