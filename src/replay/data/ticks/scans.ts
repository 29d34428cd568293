import type { Span } from '../../../market-time/types';
import { readTickLines } from './read-lines';
import { createTickParser, isCandleHeader, isCandleLine, type Tick } from './tick-line';
import type { TickCoverage, TickReading, TickSource, TickZone, TradeRange } from './types';

/** What the inspection of one file found. */
export interface Inspection {
  coverage: TickCoverage;
  /** The first trade in the range that was asked about; +∞ without one. */
  firstInRange: number;
}

/** Streams the trades of one of some files to `take`, until that answers false. */
export function readTicks(
  sources: readonly TickSource[],
  index: number,
  { zone, signal, progress }: TickReading,
  take: (tick: Tick) => unknown,
): Promise<unknown> {
  const { file } = sources[index];
  const parse = createTickParser(zone);
  const process = (line: string) => {
    const tick = parse(line);
    return tick && take(tick);
  };
  return readTickLines(file, signal, process, percent =>
    progress?.(index + 1, sources.length, file.name, percent),
  );
}

/** A reader of lines that fails on a file of candles, whose opens and highs would pass for prices and volumes. */
function tradesOnly(zone: TickZone, refusal: string): (line: string) => Tick | undefined {
  const parse = createTickParser(zone);
  let hasTraded = false;
  return line => {
    const tick = parse(line);
    if (hasTraded) return tick;
    if (tick ? isCandleLine(line, tick) : isCandleHeader(line)) throw new Error(refusal);
    hasTraded = Boolean(tick);
    return tick;
  };
}

/** Reads a whole file for what it covers. */
export async function inspectTickFile(file: File, reading: TickReading, range?: Span): Promise<Inspection> {
  const parse = tradesOnly(
    reading.zone,
    'Ce fichier contient des bougies, pas des transactions individuelles.',
  );
  const coverage: TickCoverage = { first: Infinity, last: -Infinity, chronological: true };
  let firstInRange = Infinity;
  function process(line: string): void {
    const second = parse(line)?.second;
    if (second === undefined) return;
    if (second < coverage.first) coverage.first = second;
    if (second < coverage.last) coverage.chronological = false;
    else coverage.last = second;
    if (range && second >= range.start && second < range.end) firstInRange = Math.min(firstInRange, second);
  }
  const report = (percent: number) => reading.progress?.(1, 1, file.name, percent);
  const unfinished = await readTickLines(file, reading.signal, process, report);
  if (/^\d/.test(unfinished) && !parse(unfinished)) coverage.cut = true;
  return { coverage, firstInRange };
}

/** The first and the last trade of some files within a range. What is known of a file spares its reading. */
export async function findTradeRange(
  sources: readonly TickSource[],
  { start, end }: Span,
  reading: TickReading,
): Promise<TradeRange | undefined> {
  const found = { first: Infinity, last: -Infinity };
  const lastSecond = end - 1000;
  for (const [index, { coverage }] of sources.entries()) {
    if (coverage && (coverage.first >= end || coverage.last < start)) continue;
    const knowsFirst = coverage && coverage.first >= start;
    const knowsLast = coverage && coverage.last < end;
    if (knowsFirst) found.first = Math.min(found.first, coverage.first);
    if (knowsLast) found.last = Math.max(found.last, coverage.last);
    const needsLast = !knowsLast && found.last < lastSecond;
    if (!needsLast && (knowsFirst || found.first <= start)) continue;
    await readTicks(sources, index, reading, ({ second }) => {
      if (second < start) return true;
      if (second < end) {
        found.first = Math.min(found.first, second);
        found.last = Math.max(found.last, second);
      }
      return !coverage?.chronological || (needsLast && second < lastSecond);
    });
  }
  return found.first <= found.last ? found : undefined;
}

/**
 * Hands every trade of a file within [start, end) to `receive`, in the file's order. It runs where it is called: long
 * files belong in a worker.
 */
export async function scanReplayTransactions(
  file: File,
  start: number,
  end: number,
  zone: TickZone,
  signal: AbortSignal | undefined,
  receive: (time: number, price: number, volume: number) => void,
  progress?: (percent: number) => void,
): Promise<void> {
  const parse = tradesOnly(
    zone,
    'Le classement à la milliseconde exige un fichier de transactions individuelles.',
  );
  let hasTraded = false;
  function process(line: string): void {
    const tick = parse(line);
    if (!tick?.volume) return;
    hasTraded = true;
    if (tick.time >= start && tick.time < end) receive(tick.time, tick.price, tick.volume);
  }
  await readTickLines(file, signal, process, progress);
  if (!hasTraded) throw new Error('Le fichier doit contenir une date, un prix et un volume par transaction.');
}
