import { minute } from '../../../market-time/time/clock';
import type { Span } from '../../../market-time/types';
import { readTickLines, type TakeLine } from './read-lines';
import { byteFrom, createIndexer, indexedRange, type TickIndex } from './tick-index';
import { isCandleHeader, isCandleLine, type Tick } from './tick-line';
import type { TickCoverage, TickReading, TickSource, TickZone, TradeRange } from './types';

/** What the inspection of one file found. */
export interface Inspection {
  coverage: TickCoverage;
  index: TickIndex;
  /** The first trade in the range that was asked about; +∞ without one. */
  firstInRange: number;
}

/**
 * Streams the trades of one of some files to `take`, until that answers false. In a file whose minutes are known it
 * begins at `start`.
 */
export function readTicks(
  sources: readonly TickSource[],
  number: number,
  { zone, signal, progress }: TickReading,
  take: (tick: Tick) => unknown,
  start = -Infinity,
): Promise<unknown> {
  const { file, index } = sources[number];
  const report = (percent: number) => progress?.(number + 1, sources.length, file.name, percent);
  const from = index && byteFrom(index, start);
  return readTickLines(file, { zone, signal, from, report }, tick => tick && take(tick));
}

/** Refuses a file of candles, whose opens and highs would pass for prices and volumes. */
function tradesOnly(refusal: string, take: (tick: Tick, at: number | undefined) => void): TakeLine {
  let hasTraded = false;
  return (tick, line) => {
    if (!hasTraded) {
      const text = line.text();
      if (tick ? isCandleLine(text, tick) : isCandleHeader(text)) throw new Error(refusal);
      hasTraded = Boolean(tick);
    }
    if (tick) take(tick, line.at);
  };
}

/** Reads a whole file for what it covers. */
export async function inspectTickFile(file: File, reading: TickReading, range?: Span): Promise<Inspection> {
  const coverage: TickCoverage = { first: Infinity, last: -Infinity, chronological: true, indexed: true };
  const indexer = createIndexer();
  let firstInRange = Infinity;
  function take(tick: Tick, at: number | undefined): void {
    const { second } = tick;
    indexer.add(tick, at);
    if (second < coverage.first) coverage.first = second;
    if (second < coverage.last) coverage.chronological = false;
    else coverage.last = second;
    if (range && second >= range.start && second < range.end) firstInRange = Math.min(firstInRange, second);
  }
  const { zone, signal, progress } = reading;
  const report = (percent: number) => progress?.(1, 1, file.name, percent);
  const lines = tradesOnly('Ce fichier contient des bougies, pas des transactions individuelles.', take);
  let wasTrade = false;
  const unfinished = await readTickLines(file, { zone, signal, report }, (tick, line) => {
    wasTrade = tick !== undefined;
    lines(tick, line);
  });
  if (/^\d/.test(unfinished) && !wasTrade) coverage.cut = true;
  return { coverage, index: indexer.finish(coverage.chronological), firstInRange };
}

/** The first and the last trade of some files within a range. What is known of a file spares its reading. */
export async function findTradeRange(
  sources: readonly TickSource[],
  { start, end }: Span,
  reading: TickReading,
): Promise<TradeRange | undefined> {
  const found = { first: Infinity, last: -Infinity };
  const lastSecond = end - 1000;
  for (const [number, { coverage, index }] of sources.entries()) {
    if (coverage && (coverage.first >= end || coverage.last < start)) continue;
    if (index && start % minute === 0 && end % minute === 0) {
      const { first, last } = indexedRange(index, start, end) ?? { first: Infinity, last: -Infinity };
      found.first = Math.min(found.first, first);
      found.last = Math.max(found.last, last);
      continue;
    }
    const knowsFirst = coverage && coverage.first >= start;
    const knowsLast = coverage && coverage.last < end;
    if (knowsFirst) found.first = Math.min(found.first, coverage.first);
    if (knowsLast) found.last = Math.max(found.last, coverage.last);
    const needsLast = !knowsLast && found.last < lastSecond;
    if (!needsLast && (knowsFirst || found.first <= start)) continue;
    await readTicks(
      sources,
      number,
      reading,
      ({ second }) => {
        if (second < start) return true;
        if (second < end) {
          found.first = Math.min(found.first, second);
          found.last = Math.max(found.last, second);
        }
        return !coverage?.chronological || (needsLast && second < lastSecond);
      },
      start,
    );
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
  let hasTraded = false;
  const take = tradesOnly(
    'Le classement à la milliseconde exige un fichier de transactions individuelles.',
    ({ time, price, volume }) => {
      if (!volume) return;
      hasTraded = true;
      if (time >= start && time < end) receive(time, price, volume);
    },
  );
  await readTickLines(file, { zone, signal, report: progress }, take);
  if (!hasTraded) throw new Error('Le fichier doit contenir une date, un prix et un volume par transaction.');
}
