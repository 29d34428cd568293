import { nextTask } from '../../shell/next-task';
import type { HourlyStatisticsRow } from './globex-hours';
import { createLineReader } from './lines';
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

/** Text without a line break beyond this length is no table. */
const longestLine = 16_384;
const sliceBytes = 32_768;
/** Milliseconds of work before the page gets its turn. */
const longestWork = 8;

/** The decoder that the first two bytes of a text ask for. */
function decoderFor([first, second]: Uint8Array): TextDecoder {
  const mark = first * 256 + second;
  return new TextDecoder(mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : 'utf-8');
}

function join(first: Uint8Array, second: Uint8Array): Uint8Array {
  const joined = new Uint8Array(first.length + second.length);
  joined.set(first);
  joined.set(second, first.length);
  return joined;
}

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
  const { content, gzipped, size } = await unzipOhlcv(file);
  const stream: ReadableStream<Uint8Array> = gzipped
    ? content.stream().pipeThrough(new DecompressionStream('gzip'))
    : content.stream();
  return { source: stream.getReader(), size, checked: gzipped };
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
  let decoder: TextDecoder | undefined;
  let start: Uint8Array = new Uint8Array();
  let unfinished = '';
  let bytesRead = 0;
  let reported = -1;
  let restAt = performance.now() + longestWork;

  function take(bytes: Uint8Array): void {
    if (!decoder) {
      start = join(start, bytes);
      if (start.length < 2) return;
      decoder = decoderFor(start);
      bytes = start;
    }
    readLines(decoder.decode(bytes, { stream: true }));
  }

  function readLines(text: string): void {
    const pieces = (unfinished + text).split(/\r\n?|\n/);
    unfinished = pieces.pop()!;
    for (const piece of pieces) lines.read(piece);
    if (unfinished.length > longestLine)
      throw new Error('Format illisible. Extrais le fichier TXT ou CSV de l’archive ZIP.');
  }

  try {
    while (true) {
      signal?.throwIfAborted();
      const { done, value } = await readPiece(content);
      signal?.throwIfAborted();
      if (done) break;
      // The browser hands over megabytes at a time, and the page has a live market to draw.
      for (let at = 0; at < value.length; at += sliceBytes) {
        const slice = value.subarray(at, at + sliceBytes);
        take(slice);
        bytesRead += slice.length;
        const percent = Math.min(100, Math.floor((100 * bytesRead) / size));
        if (percent !== reported) report((reported = percent));
        else if (performance.now() < restAt) continue;
        await nextTask();
        signal?.throwIfAborted();
        restAt = performance.now() + longestWork;
      }
    }
    readLines(`${(decoder ?? new TextDecoder()).decode(decoder ? undefined : start)}\n`);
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
