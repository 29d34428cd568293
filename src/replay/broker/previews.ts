/*
 * Gives mini charts the minutes and days of symbols other than the replayed one. A reading is
 * stored per symbol as a record that changes in place: `read` returns at once with what is held,
 * may start a further reading, and `changed` tells the owner when one is over. Minutes are cut at
 * the replay's current time so that nothing from its future shows, while days are requested only
 * up to the start of the range. Minute readings of different symbols may run together; daily ones
 * wait in a queue. A preview already held can also answer page requests without the relay.
 */
import { equityConId } from '../../feeds/relays/ibkr-equities';
import { firstBarFrom } from '../../market-time/candles/bars';
import { calendarDay, hour, minute } from '../../market-time/time/clock';
import type { TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar, Span } from '../../market-time/types';
import { messageOf } from '../../shell/net/failures';
import type { ReplayData } from '../data/types';
import { replayBrokerChoices } from './instruments';
import type { BrokerPage, BrokerReaders, PageRequest } from './types';
import { isUnknownContract, isWholeWithin } from './windows';

/** Minutes or days of a symbol that isn't the replayed one. */
export interface Preview {
  /** Name of the contract. */
  name: string;
  bars: readonly Bar[];
  /**
   * Length of one bar in milliseconds, from which its closing time follows.
   */
  executionPeriod: number;
  regularHours?: TradingHours;
}

/** What a mini chart can show of a symbol. It holds no bar that closes after the time asked. */
export interface MiniReplayView {
  /** Present once the trader has replayed the symbol. */
  data?: ReplayData;
  preview?: Preview;
  loading: boolean;
  error?: string;
}

/** What the mini charts read during an IBKR replay. */
export interface MiniReplayReader {
  /**
   * Returns at once with what is held; `minutes` is the chart's unit, and 1440 asks for days.
   */
  read(symbol: string, minutes: number, count: number, at: number): MiniReplayView;
}

/** What the previews of one replay need. */
export interface PreviewContext {
  readers: BrokerReaders;
  range: Span;
  signal: AbortSignal;
  dataOf(symbol: string): ReplayData | undefined;
  /**
   * Called when a reading ends, well or badly, unless the replay was cancelled.
   */
  changed(): void;
}

/**
 * State of one reading, altered in place while others hold it.
 */
interface Reading {
  loading: boolean;
  error?: string;
  preview?: Preview;
}

const halfDay = 12 * hour;
const floorMinute = (time: number) => Math.floor(time / minute) * minute;

/** The same record without the bars that close after a time. */
function cutAt<Held extends Pick<ReplayData, 'bars' | 'executionPeriod'>>(
  held: Held | undefined,
  time: number,
) {
  if (!held) return undefined;
  const { bars, executionPeriod = 0 } = held;
  // A bar stays if its start plus its length is at or before the time: at 10:00, the minute of
  // 09:59 stays and that of 10:00 goes.
  return { ...held, bars: bars.slice(0, firstBarFrom(bars, time - executionPeriod + 1)) };
}

/** The minutes and days of the other symbols of an IBKR replay. */
export function createPreviews({ readers, range, signal, dataOf, changed }: PreviewContext) {
  // `before` is the end that was asked for, and `covered` is the span that the page really
  // answered for.
  const minutes = new Map<string, Reading & { before: number; covered?: Span }>();
  const days = new Map<string, Reading & { count: number }>();
  // Each daily reading starts when the one before has settled, so they reach the relay one at a
  // time.
  let dailyQueue = Promise.resolve();

  function namesOf(symbol: string): string[] {
    const expiries = replayBrokerChoices('ibkr', symbol, range.start).map(({ wireSymbol }) => wireSymbol!);
    // A stock has no expiries and is asked for under its own symbol.
    return expiries.length ? expiries : [symbol];
  }

  // Turns a failure into the record's error, so a failed reading doesn't stop the daily queue.
  // After a cancellation neither the error nor `changed` is reported.
  async function settle(record: Reading, read: () => Promise<void>): Promise<void> {
    try {
      signal.throwIfAborted();
      await read();
    } catch (error) {
      if (!signal.aborted) record.error = messageOf(error);
    }
    record.loading = false;
    if (!signal.aborted) changed();
  }

  // Tries the expiries in order. An unknown contract and a page without whole bars both lead to
  // the next name; any other failure ends the search.
  async function firstPageWithBars(symbol: string, from: number, before: number) {
    for (const name of namesOf(symbol)) {
      const page = await readers
        .read({ source: 'ibkr', symbol: name, frame: '1m', from, before, signal })
        .catch(error => {
          if (!isUnknownContract(error)) throw error;
        });
      const bars = page?.bars.filter(bar => isWholeWithin(bar, minute, from, before));
      if (page && bars?.length) return { ...page, name, bars };
    }
    throw new Error('Aucune bougie IBKR dans cette plage.');
  }

  /** Reads a symbol's minutes of the day before a time, and half a day more. */
  async function previewInstrument(symbol: string, end: number): Promise<void> {
    const before = Math.ceil(end / minute) * minute;
    const known = minutes.get(symbol);
    // Nothing is read again while a reading runs or when an earlier one already reached this far.
    if (signal.aborted || (known && (known.loading || known.before >= before))) return;
    // With a range from 09:47 and an end at 10:47 the same day, the range's start is the later
    // bound, and half a day less gives 21:47 the evening before.
    const from = floorMinute(Math.max(range.start, before - calendarDay) - halfDay);
    // Stops at the current minute, whose bar hasn't closed.
    const cutoff = Math.min(before, floorMinute(Date.now()));
    // The earlier preview is carried over, so the chart keeps its bars during the new reading.
    const record = { ...known, before, loading: true, error: undefined };
    minutes.set(symbol, record);
    await settle(record, async () => {
      const { name, bars, regularHours, ...page } = await firstPageWithBars(symbol, from, cutoff);
      record.preview = { name, bars, regularHours, executionPeriod: minute };
      record.covered = { start: Math.max(from, page.nextBefore ?? from), end: page.before ?? cutoff };
    });
  }

  function dailyReading(symbol: string, count: number): Reading {
    const known = days.get(symbol);
    // A failed reading is returned as it is and not repeated, whereas a larger count starts a new
    // one once the last is over.
    if (known && (known.loading || known.error !== undefined || known.count >= count)) return known;
    const record = { ...known, count, loading: true };
    days.set(symbol, record);
    async function read(): Promise<void> {
      // The contract already in use for the symbol comes first, so that days and minutes belong to
      // the same expiry.
      const name = dataOf(symbol)?.contract.name ?? minutes.get(symbol)?.preview?.name ?? namesOf(symbol)[0];
      const equity = equityConId(name) !== undefined;
      const request = { symbol: name, before: range.start, equity, wanted: count, signal };
      const bars = await readers.readDaily({ source: 'ibkr', ...request });
      record.preview = { name, bars, executionPeriod: calendarDay };
    }
    dailyQueue = dailyQueue.then(() => settle(record, read));
    return record;
  }

  function read(symbol: string, unit: number, count: number, at: number): MiniReplayView {
    const data = cutAt(dataOf(symbol), at);
    if (unit === 1440) {
      const { preview, loading, error } = dailyReading(symbol, count);
      return { data, preview, loading, error };
    }
    // Extends a preview once the replay has passed its end. A symbol without a record compares
    // with Infinity, so its first reading must come from `previewInstrument`.
    if (!data && at > (minutes.get(symbol)?.before ?? Infinity))
      void previewInstrument(symbol, Math.min(range.end, at + halfDay));
    const { preview, error } = minutes.get(symbol) ?? {};
    return { data, preview: cutAt(preview, at), loading: !data && !error && !preview, error };
  }

  /** Reads a page from a symbol's preview where that holds it, else from the relay. */
  async function readPage(symbol: string, request: PageRequest): Promise<BrokerPage> {
    const { preview, covered } = minutes.get(symbol) ?? {};
    const isHeld = covered && covered.start <= request.from && request.before <= covered.end;
    // The names must match too, because the preview may hold another expiry. It is handed over
    // whole, with bars beyond the requested span.
    return isHeld && request.frame === '1m' && preview?.name === request.symbol
      ? preview
      : readers.read(request);
  }

  return { previewInstrument, read, readPage };
}
