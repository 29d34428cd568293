import { nextTask } from '../../../shell/next-task';
import { createTickParser, type Tick, tickLine } from './tick-line';
import type { TickZone } from './types';
import { createUsualLineReader } from './usual-line';

/** No line of trades is longer: a binary file is given up early. */
const longestLine = 16_384;
const blockSize = 4_000_000;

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
interface Block {
  bytes: Uint8Array;
  read: number;
}

async function encodingOf(file: Blob): Promise<string> {
  const [a, b, c, d] = new Uint8Array(await file.slice(0, 4).arrayBuffer());
  if ((a === 0xff && b === 0xfe) || (a && b === 0 && c && d === 0)) return 'utf-16le';
  if ((a === 0xfe && b === 0xff) || (a === 0 && b && c === 0 && d)) return 'utf-16be';
  return 'utf-8';
}

/** The file from a byte on. Each block is asked for while the one before it is read. */
async function* blocksOf(file: Blob, from: number): AsyncGenerator<Block> {
  const ask = (at: number) => {
    const bytes = file.slice(at, at + blockSize).arrayBuffer();
    // Nobody waits for it when the reading ends early.
    bytes.catch(() => {});
    return bytes;
  };
  let next = ask(from);
  for (let at = from; at < file.size; at += blockSize) {
    const bytes = new Uint8Array(await next);
    if (at + blockSize < file.size) next = ask(at + blockSize);
    yield { bytes, read: bytes.length };
  }
}

async function* encodedAnew(file: Blob, encoding: string): AsyncGenerator<Block> {
  const decoder = new TextDecoder(encoding);
  const encoder = new TextEncoder();
  for await (const { bytes, read } of blocksOf(file, 0))
    yield { bytes: encoder.encode(decoder.decode(bytes, { stream: true })), read };
}

const isBreak = (code: number) => code === 10 || code === 13;
const hasMark = ([a, b, c]: Uint8Array) => a === 0xef && b === 0xbb && c === 0xbf;

function joined(rest: Uint8Array, bytes: Uint8Array): Uint8Array {
  if (!rest.length) return bytes;
  const all = new Uint8Array(rest.length + bytes.length);
  all.set(rest);
  all.set(bytes, rest.length);
  return all;
}

/** Reads whole lines; false once `take` has had enough. */
function createBlockReader(zone: TickZone, take: TakeLine) {
  const usual = createUsualLineReader(zone);
  const parse = createTickParser(zone);
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  let block: Uint8Array = new Uint8Array();
  let [start, stop] = [0, 0];
  const line = {
    at: undefined as number | undefined,
    text: () => tickLine(decoder.decode(block.subarray(start, stop))),
  };
  return (bytes: Uint8Array, end: number, offset: number | undefined): boolean => {
    block = bytes;
    for (start = 0; start < end; start = stop + 1) {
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
  const readBlock = createBlockReader(zone, take);
  let rest: Uint8Array = new Uint8Array();
  /** The byte of the file at which `rest` starts. */
  let offset = from;
  let read = from;
  let reported = -1;
  for await (const block of isPlain ? blocksOf(file, from) : encodedAnew(file, encoding)) {
    signal?.throwIfAborted();
    let bytes = joined(rest, block.bytes);
    if (offset === 0 && hasMark(bytes)) {
      bytes = bytes.subarray(3);
      offset = 3;
    }
    let end = bytes.length;
    while (end > 0 && !isBreak(bytes[end - 1])) end--;
    if (!readBlock(bytes, end, isPlain ? offset : undefined)) return '';
    rest = bytes.slice(end);
    offset += end;
    if (rest.length > longestLine) throw new Error('Fichier de ticks non reconnu.');
    read += block.read;
    const percent = Math.floor((read / Math.max(1, file.size)) * 100);
    if (percent === reported) continue;
    reported = percent;
    report?.(percent);
    await nextTask();
  }
  const text = tickLine(new TextDecoder().decode(rest));
  if (text) readBlock(joined(rest, Uint8Array.of(10)), rest.length + 1, isPlain ? offset : undefined);
  return text;
}
