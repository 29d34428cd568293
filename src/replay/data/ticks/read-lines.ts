import { createLineCutter, isBreak } from '../../../market-time/minute-file/pieces';
import { nextTask } from '../../../shell/next-task';
import { createTickParser, type Tick, tickLine } from './tick-line';
import type { TickZone } from './types';
import { createUsualLineReader } from './usual-line';

/** A line as its taker sees it; it holds until the next one. */
export interface TickLine {
  /** The byte at which it starts; nothing in a file that had to be encoded anew. */
  at?: number;
  /** Its text without quotes, with decimal points. */
  text(): string;
}

/** Takes a line with its trade, if it is one. It ends the reading by answering false. */
export type TakeLine = (tick: Tick | undefined, line: TickLine) => unknown;

/** How a file is read. */
export interface LineReading {
  zone: TickZone;
  signal?: AbortSignal;
  /** The byte of the line with which to begin. */
  from?: number;
  report?(percent: number): void;
}

/** Some bytes in UTF-8, and how many of the file they stand for. */
interface Piece {
  bytes: Uint8Array;
  read: number;
}

async function encodingOf(file: Blob): Promise<string> {
  const [a, b, c, d] = new Uint8Array(await file.slice(0, 4).arrayBuffer());
  if ((a === 0xff && b === 0xfe) || (a && b === 0 && c && d === 0)) return 'utf-16le';
  if ((a === 0xfe && b === 0xff) || (a === 0 && b && c === 0 && d)) return 'utf-16be';
  return 'utf-8';
}

/** The file from a byte on: as a stream, which the browser reads far faster than one slice after the other. */
async function* piecesOf(file: Blob, from: number): AsyncGenerator<Piece> {
  const reader = file.slice(from).stream().getReader();
  try {
    while (true) {
      const { done, value } = await reader.read();
      if (done) return;
      yield { bytes: value, read: value.length };
    }
  } finally {
    // Nobody waits for the rest when the reading ends early.
    reader.cancel().catch(() => {});
  }
}

async function* encodedAnew(file: Blob, encoding: string): AsyncGenerator<Piece> {
  const decoder = new TextDecoder(encoding);
  const encoder = new TextEncoder();
  for await (const { bytes, read } of piecesOf(file, 0))
    yield { bytes: encoder.encode(decoder.decode(bytes, { stream: true })), read };
}

const hasMark = ([a, b, c]: Uint8Array) => a === 0xef && b === 0xbb && c === 0xbf;

/** Reads whole lines; false once `take` has had enough. */
function createPieceReader(zone: TickZone, take: TakeLine) {
  const usual = createUsualLineReader(zone);
  const parse = createTickParser(zone);
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  let piece: Uint8Array = new Uint8Array();
  let [start, stop] = [0, 0];
  const line = {
    at: undefined as number | undefined,
    text: () => tickLine(decoder.decode(piece.subarray(start, stop))),
  };
  return (bytes: Uint8Array, offset: number | undefined): boolean => {
    piece = bytes;
    for (start = 0; start < bytes.length; start = stop + 1) {
      stop = start;
      if (isBreak(bytes[start])) continue;
      stop = usual.read(bytes, start);
      const isUsual = stop >= 0;
      if (!isUsual) for (stop = start; !isBreak(bytes[stop]); ) stop++;
      line.at = offset === undefined ? undefined : offset + start;
      if (take(isUsual ? usual.tick : parse(line.text()), line) === false) return false;
    }
    return true;
  };
}

/**
 * Hands the lines of a file to `take`, until that answers false. Gives the text that stood after the last line break,
 * which has been handed over too.
 */
export async function readTickLines(
  file: File,
  { zone, signal, from = 0, report }: LineReading,
  take: TakeLine,
): Promise<string> {
  signal?.throwIfAborted();
  if (!/\.(txt|csv)$/i.test(file.name))
    throw new Error('Extrais les archives ZIP/RAR et sélectionne les fichiers TXT ou CSV.');
  const encoding = await encodingOf(file);
  const isPlain = encoding === 'utf-8';
  const readPiece = createPieceReader(zone, take);
  const cutter = createLineCutter('Fichier de ticks non reconnu.');
  /** The byte of the file at which the next line starts. */
  let offset = from;
  let read = from;
  let reported = -1;
  for await (const piece of isPlain ? piecesOf(file, from) : encodedAnew(file, encoding)) {
    signal?.throwIfAborted();
    let { bytes } = piece;
    if (read === 0 && hasMark(bytes)) {
      bytes = bytes.subarray(3);
      offset = 3;
    }
    for (const lines of cutter.take(bytes)) {
      if (!readPiece(lines, isPlain ? offset : undefined)) return '';
      offset += lines.length;
    }
    read += piece.read;
    const percent = Math.floor((read / Math.max(1, file.size)) * 100);
    if (percent === reported) continue;
    reported = percent;
    report?.(percent);
    await nextTask();
  }
  const last = cutter.lastLine();
  const text = tickLine(new TextDecoder().decode(last.subarray(0, -1)));
  if (text) readPiece(last, isPlain ? offset : undefined);
  return text;
}
