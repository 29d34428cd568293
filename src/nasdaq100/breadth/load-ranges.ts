/*
 * Collects the yearly price ranges of the requested companies for one market day, from memory,
 * then storage, then Finviz. The maps in the closure belong to the day in `current`; a load for
 * another day replaces them, and a load still running for the old day notices and stops adding to
 * them. Failures cost a company a waiting time instead of failing the load, whereas a missing
 * token or an abort rejects it. Whatever was newly loaded is written back under one storage key
 * together with its day.
 */
import { finvizApiToken } from '../../providers/finviz/access';
import { finvizAddress } from '../../providers/finviz/address';
import { parseFinvizStockHistoryCsv } from '../../providers/finviz/candles';
import { eachAtOnce } from '../../providers/finviz/each';
import { normalizeFinvizNasdaqSymbols } from '../../providers/finviz/quotes';
import { type FinvizRequest, finvizInterruption, requestFinviz } from '../../providers/finviz/request';
import { host, type StorageArea } from '../../shell/host';
import { ServiceError } from '../../shell/net/service-error';
import { type FinvizRangeRecord, nasdaqFinvizRanges, type RangeDay, rangeDay, storedRanges } from './ranges';

/** Ranges by symbol. */
export type FinvizRanges = ReadonlyMap<string, FinvizRangeRecord>;

/** What is loaded. */
export interface RangeRequest extends Pick<FinvizRequest, 'fetcher' | 'signal'> {
  symbols: readonly string[];
  /** The time of the quotes that the ranges are for. */
  observedAt?: number;
  /** Gets what is there so far. */
  onPartial?(ranges: FinvizRanges): void;
  /** Finviz's limit ends the load early; the rest may be asked for from this time on. */
  onQuota?(retryAt: number): void;
}

/** Loads the ranges of the index, each company's once a day. */
export interface NasdaqFinvizExtremes {
  load(access: unknown, request: RangeRequest): Promise<FinvizRanges>;
}

/** What the windows share: the ranges for one day. */
interface StoredRanges {
  day?: string;
  ranges?: Record<string, unknown>;
}

const storageKey = 'finvizNasdaqRangeHistoryV1';
const mostRequests = 4;
const leastWait = 60_000;
const partEvery = 5;
const interruption = () => finvizInterruption('Historique Finviz interrompu.');

/** One loader for each view; all windows share what they load. */
export function createNasdaqFinvizExtremes(
  storage: StorageArea = host().storage.local,
): NasdaqFinvizExtremes {
  let current: RangeDay | undefined;
  let records = new Map<string, FinvizRangeRecord>();
  /** When a symbol that failed may be asked for again. */
  let retryAt = new Map<string, number>();
  // The promise itself is kept, so a loader reads storage once, even when loads overlap.
  let stored: Promise<StoredRanges> | undefined;

  async function readStored(): Promise<StoredRanges> {
    // A failed read counts as an empty store: the ranges are then simply requested.
    const found = await storage.get(storageKey).catch(() => ({}) as Record<string, unknown>);
    return (found[storageKey] ?? {}) as StoredRanges;
  }

  async function requestRange(
    symbol: string,
    token: string,
    day: RangeDay,
    { fetcher, signal }: RangeRequest,
  ): Promise<FinvizRangeRecord> {
    // Share classes are written with a dot in the request, so `BRK-B` goes out as `BRK.B`; the
    // records keep the dash.
    const ticker = symbol.replaceAll('-', '.');
    const address = finvizAddress('finvizElite', '/quote_export.ashx', { t: ticker, p: 'd', auth: token });
    const csv = await (await requestFinviz(address, { fetcher, signal })).text();
    const bars = parseFinvizStockHistoryCsv(csv, ticker);
    // Thrown so that an empty history leads to a later retry and is not kept as a finished record
    // for the day.
    if (!bars.length) throw new ServiceError('invalid', 'Historique Finviz vide.');
    return nasdaqFinvizRanges(bars, day);
  }

  return {
    async load(access, request) {
      const { signal, onPartial, observedAt = Date.now() } = request;
      const symbols = normalizeFinvizNasdaqSymbols(request.symbols);
      const token = finvizApiToken(access);
      if (!token) throw new ServiceError('rights', 'Connecte Finviz Elite pour lire les historiques.');
      if (signal?.aborted) throw interruption();
      const day = rangeDay(observedAt);
      // New maps instead of cleared ones: a running load still holds the old map, and its identity
      // is how that load finds out that the day has changed.
      if (current?.date !== day.date) {
        current = day;
        records = new Map();
        retryAt = new Map();
      }
      const own = records;
      const isCurrent = () => records === own;
      const goesOn = () => !signal?.aborted && isCurrent();

      const kept = await (stored ??= readStored());
      if (kept.day === day.date)
        for (const symbol of symbols) {
          // A stored record without any usable range still counts as held, so that company is not
          // requested again that day.
          const record = own.has(symbol) ? undefined : storedRanges(kept.ranges?.[symbol], day);
          if (record) own.set(symbol, record);
        }
      const held = () =>
        new Map(symbols.flatMap(symbol => (own.has(symbol) ? [[symbol, own.get(symbol)!]] : [])));
      onPartial?.(held());

      // Companies whose waiting time has not passed are left out silently; the result then lacks
      // them.
      const missing = symbols.filter(symbol => !own.has(symbol) && Date.now() >= (retryAt.get(symbol) ?? 0));
      const waiting = new Set(missing);
      let done = 0;
      let paused = false;
      async function loadOne(symbol: string): Promise<void> {
        // Leaves the set as it starts, so `waiting` holds just the companies not begun when a
        // limit strikes.
        waiting.delete(symbol);
        try {
          const record = await requestRange(symbol, token!, day, request);
          // An answer for a day that has been replaced must not enter the records or the count.
          if (!isCurrent()) return;
          own.set(symbol, record);
          if (++done % partEvery === 0) onPartial?.(held());
        } catch (error) {
          // A failure after an abort or a change of day says nothing about the company, so it sets
          // no waiting time.
          if (!goesOn()) return;
          const { kind, retryAfter = 0 } =
            error instanceof ServiceError ? error : ({} as Partial<ServiceError>);
          // `retryAfter` is in seconds: 120 gives a wait of 120,000 ms, while 30 or none gives the
          // minimum of 60,000.
          const next = Date.now() + Math.max(leastWait, retryAfter * 1000);
          retryAt.set(symbol, next);
          // Other errors concern this company alone and the load goes on; a quota or a refused
          // right would hit the rest too.
          if (kind !== 'quota' && kind !== 'rights') return;
          if (kind === 'quota') request.onQuota?.(next);
          paused = true;
          // Those not begun get the same waiting time, or the next load would run straight into
          // the limit again. Requests already under way may still add their records.
          for (const one of waiting) retryAt.set(one, next);
        }
      }
      await eachAtOnce(missing, mostRequests, loadOne, () => goesOn() && !paused);

      // Saving comes before the abort check below, so an interrupted load keeps what it had
      // already received. A failed write is ignored; the ranges remain in memory.
      if (done && isCurrent())
        await storage
          .set({ [storageKey]: { day: day.date, ranges: Object.fromEntries(own) } })
          .catch(() => {});
      if (signal?.aborted) throw interruption();
      // Reports the remainder: after 6 new records one is still untold, after 5 the last group has
      // just been.
      if (done % partEvery) onPartial?.(held());
      return held();
    },
  };
}
