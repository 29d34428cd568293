import { nextTask } from '../../shell/next-task';
import type { HourlyStatisticsRow } from './globex-hours';
import { createLineReader } from './lines';
import { createLineCutter, createUtf8Encoder } from './pieces';
import { unzipOhlcv } from './zip-member';

/** Takes the candles of a file one by one. `elapsed` counts the milliseconds since the start of the New York hour. */
export type MinuteVisitor = (
  date: string,
  hour: number,
  elapsed: number,
  open: number,
  high: number,
  low: number,
  close: number,
  volume: number | undefined,
  utc?: number,
) => void;

/** What a file of minutes held. */
export interface MinuteFileResult {
  name: string;
  /** The hours of the trading dates, when they were asked for. */
  rows?: HourlyStatisticsRow[];
  /** Candles, those of closed hours included. */
  valid: number;
  /** Lines that are no candle. */
  ignored: number;
}

/** What to gather besides the candles that a visitor gets. */
export interface MinuteFileOptions {
  /** The hours of the trading dates; by default only without a visitor. */
  includeHours?: boolean;
  /** Tells the visitor the UTC time where the file gives it. */
  includeUtc?: boolean;
}

/** So many bytes are read before the clock is looked at. */
const stretch = 32_768;
/** Milliseconds of work before the page gets its turn. */
const longestWork = 8;

/** The text of a file, piece by piece. */
interface Content {
  source: ReadableStreamDefaultReader<Uint8Array>;
  size: number;
  /** Whether its end tells if all before it was sound. */
  checked: boolean;
}

async function openContent(file: File): Promise<Content> {
  if (!/\.zip$/i.test(file.name))
    return { source: file.stream().getReader(), size: file.size, checked: false };
  const { gzip, size } = await unzipOhlcv(file);
  const stream: ReadableStream<Uint8Array> = gzip.stream().pipeThrough(new DecompressionStream('gzip'));
  return { source: stream.getReader(), size, checked: true };
}

async function readPiece({ source, checked }: Content) {
  try {
    return await source.read();
  } catch (error) {
    throw checked && !(error instanceof DOMException) ? new Error('Archive ZIP illisible.') : error;
  }
}

/**
 * Reads a file of one-minute candles (text, or a ZIP archive with one text) in a single pass. `report` gets whole
 * percentages; the page can draw and abort at each of them.
 */
export async function readVolatilityFile(
  file: File,
  zone = 'NY',
  report: (percent: number) => void = () => {},
  signal?: AbortSignal,
  onMinute?: MinuteVisitor,
  { includeHours = !onMinute, includeUtc = false }: MinuteFileOptions = {},
): Promise<MinuteFileResult> {
  signal?.throwIfAborted();
  const lines = createLineReader(zone, onMinute, { includeHours, includeUtc });
  const content = await openContent(file);
  const { source, size, checked } = content;
  let bytesRead = 0;
  let reported = -1;
  let restAt = performance.now() + longestWork;

  /** Tells how far the reading is, and lets the page draw: it has a live market to show. */
  async function pause(done: number): Promise<void> {
    const percent = Math.min(100, Math.floor((100 * done) / size));
    if (percent !== reported) report((reported = percent));
    else if (performance.now() < restAt) return;
    await nextTask();
    signal?.throwIfAborted();
    restAt = performance.now() + longestWork;
  }

  try {
    const toUtf8 = createUtf8Encoder();
    const cutter = createLineCutter('Format illisible. Extrais le fichier TXT ou CSV de l’archive ZIP.');
    while (true) {
      signal?.throwIfAborted();
      const { done, value } = await readPiece(content);
      signal?.throwIfAborted();
      if (done) break;
      for (const part of cutter.take(toUtf8(value)))
        for (let at = 0; at < part.length; await pause(bytesRead + at))
          for (const stop = Math.min(at + stretch, part.length); at < stop; ) at = lines.read(part, at) + 1;
      bytesRead += value.length;
      await pause(bytesRead);
    }
    lines.read(cutter.lastLine(), 0);
  } catch (error) {
    // A damaged archive also has lines that look wrong, and the trader would search his file for them.
    while (checked && !signal?.aborted) if ((await readPiece(content)).done) break;
    throw error;
  } finally {
    await source.cancel().catch(() => {});
    source.releaseLock();
  }
  return lines.result(file.name);
}
