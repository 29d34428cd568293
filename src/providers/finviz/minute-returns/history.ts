/*
 * Loads the closed one-minute candles of Nasdaq symbols and shares them between loaders through
 * storage. A load checks token and symbols, then works under a lock: it merges the stored minutes
 * into its memory, asks only for symbols that are behind and whose pause is over, and writes the
 * merged state back. Partial results go out on the way. The write comes before an interruption or
 * refusal is thrown, so minutes that did arrive are kept. Memory and storage hold for one token
 * and one session date.
 */
import { minute } from '../../../market-time/time/clock';
import { host, type StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import { ServiceError } from '../../../shell/net/service-error';
import { finvizApiToken } from '../access';
import { finvizAddress } from '../address';
import { readFinvizMiniCandles } from '../candles';
import { isPage } from '../csv';
import { eachAtOnce } from '../each';
import { nasdaqSymbols } from '../events/event';
import { normalizeFinvizNasdaqSymbols } from '../quotes';
import { type FinvizRequest, finvizInterruption, requestFinviz } from '../request';
import { type ClosedMinute, completedMinuteBars, reachesAsFar } from './closed-minutes';
import { type CashSession, historySession } from './session';

/** Closed minutes by symbol, in the order in which they were asked for. */
export type MinuteHistories = ReadonlyMap<string, readonly ClosedMinute[]>;

/** What is loaded. */
export interface HistoryRequest extends Pick<FinvizRequest, 'fetcher' | 'signal'> {
  symbols: readonly string[];
  /** The time of the quotes that the minutes are for. */
  observedAt?: number;
  /** Gets what is there so far. */
  onPartial?(histories: MinuteHistories): void;
  /** Told when everybody was asked too short a while ago: from when on one of the symbols may be asked again. */
  onRest?(until: number): void;
}

/** Loads the closed minutes of the stock market's day. */
export interface FinvizHeatmapHistory {
  load(access: unknown, request: HistoryRequest): Promise<MinuteHistories>;
}

/**
 * A change of token or date replaces the whole object, which lets a running load notice by
 * identity that its state is outdated.
 */
interface Known {
  token: string;
  date: string;
  candles: Map<string, ClosedMinute[]>;
  /** When each symbol was last asked for. */
  attempts: Map<string, number>;
}

/** The minutes that the windows of one browser session share; the token itself is never stored. */
interface Shared {
  fingerprint: string;
  date: string;
  /**
   * A symbol that was asked for without success has an attempt but no rows, so its pause still
   * holds in other windows.
   */
  rows: Record<string, { attempt: number; rows?: ClosedMinute[] }>;
}

const cacheKey = 'finvizNasdaqMinuteHistoryV1';
const retryAfter = 5 * minute;
const mostRequests = 3;
const rowsRead = 640;
const interruption = () => finvizInterruption('Historique Finviz interrompu.');

async function fingerprintOf(token: string): Promise<string | undefined> {
  // Web Crypto's subtle part is absent in insecure contexts. The result is then undefined, and the
  // load neither reads nor writes the storage.
  const digest = await globalThis.crypto?.subtle?.digest('SHA-256', new TextEncoder().encode(token));
  return digest && [...new Uint8Array(digest)].map(byte => byte.toString(16).padStart(2, '0')).join('');
}

async function requestMinutes(
  symbol: string,
  token: string,
  session: CashSession,
  { fetcher, signal }: HistoryRequest,
): Promise<ClosedMinute[]> {
  const ticker = symbol.replaceAll('-', '.');
  const query = { ticker, instrument: 'stock', timeframe: 'i1', auth: token };
  const options = { fetcher, signal, accept: 'application/json' };
  const text = await (await requestFinviz(finvizAddress('finvizElite', '/api/quote', query), options)).text();
  // This must come before JSON.parse, whose SyntaxError would be dropped in loadOne and hide that
  // access was refused.
  if (isPage(text)) throw new ServiceError('rights', 'Accès aux bougies Finviz Elite refusé.');
  const bars = readFinvizMiniCandles(JSON.parse(text), { symbol: ticker, frame: 'i1', count: rowsRead });
  return completedMinuteBars(bars, session, Date.now());
}

/** One loader for each view; all windows share what they load. */
export function createFinvizHeatmapHistory(
  storage: StorageArea = host().storage.session,
): FinvizHeatmapHistory {
  let known: Known | undefined;

  function takeShared(shared: Partial<Shared> | undefined, fingerprint: string, session: CashSession): void {
    if (shared?.fingerprint !== fingerprint || shared.date !== session.date) return;
    const { candles, attempts } = known!;
    for (const [symbol, entry] of Object.entries(shared.rows ?? {})) {
      if (!nasdaqSymbols.has(symbol)) continue;
      // Stored rows pass the same checks as fresh ones. The session's end is enough as a limit,
      // since running minutes were cut off before they were stored.
      const found = completedMinuteBars(entry?.rows, session, session.end);
      if (reachesAsFar(found, candles.get(symbol))) candles.set(symbol, found);
      // Attempts only move forward, and they are taken over even where the rows are not.
      const isLater = Number.isSafeInteger(entry?.attempt) && entry.attempt > (attempts.get(symbol) ?? 0);
      if (isLater) attempts.set(symbol, entry.attempt);
    }
  }

  async function load(token: string, symbols: string[], request: HistoryRequest): Promise<MinuteHistories> {
    const { signal, onPartial, observedAt = Date.now() } = request;
    const session = historySession(observedAt);
    const fingerprint = await fingerprintOf(token);
    const stored: Record<string, unknown> = fingerprint ? await storage.get(cacheKey).catch(() => ({})) : {};
    if (signal?.aborted) throw interruption();
    if (known?.token !== token || known.date !== session.date)
      known = { token, date: session.date, candles: new Map(), attempts: new Map() };
    // If known is replaced during a wait, this load keeps its own maps, and goesOn turns false.
    const own = known;
    const { candles, attempts } = own;
    if (fingerprint) takeShared(stored[cacheKey] as Partial<Shared>, fingerprint, session);

    const held = () =>
      new Map(symbols.flatMap(symbol => (candles.has(symbol) ? [[symbol, candles.get(symbol)!]] : [])));
    if (held().size) onPartial?.(held());

    const reach = Math.min(observedAt, session.end);
    // Quotes of 10:03:20 expect minutes up to 10:03:00; after the close the session's end is
    // expected. Before the first minute has ended there is nothing to ask for.
    const expectedEnd = reach - (reach % minute);
    if (expectedEnd < session.start + minute) return held();
    const turnOf = (symbol: string) => {
      const attempt = attempts.get(symbol) ?? 0;
      // The last minutes of the day were not there yet.
      const missesClose = expectedEnd === session.end && attempt < session.end;
      // With a close at 16:00, an attempt at 15:58 may be repeated at once after the close, but
      // one at 16:00:10 has to wait until 16:05:10. A symbol never asked for counts from 0 and is
      // due at once.
      return missesClose ? 0 : attempt + retryAfter;
    };
    const behind = symbols.filter(symbol => (candles.get(symbol)?.at(-1)?.endTime ?? 0) < expectedEnd);
    const wanted = behind.filter(symbol => turnOf(symbol) <= Date.now());
    if (behind.length && !wanted.length) request.onRest?.(Math.min(...behind.map(turnOf)));

    let finished = 0;
    let refusal: ServiceError | undefined;
    const goesOn = () => !signal?.aborted && known === own;
    async function loadOne(symbol: string): Promise<void> {
      try {
        const found = await requestMinutes(symbol, token, session, request);
        if (goesOn() && reachesAsFar(found, candles.get(symbol))) candles.set(symbol, found);
      } catch (error) {
        // The first refusal is kept and stops further requests. Other errors are dropped: the
        // symbol keeps its old minutes and still gets an attempt, so it pauses too.
        if (error instanceof ServiceError && (error.kind === 'quota' || error.kind === 'rights'))
          refusal ??= error;
      }
      // An interrupted request leaves no attempt behind, so the next load may ask for the symbol
      // at once.
      if (!goesOn()) return;
      attempts.set(symbol, Date.now());
      // With 20 symbols, partials go out after 8 and 16; the remaining 4 are told after the write
      // below.
      if (++finished % 8 === 0) onPartial?.(held());
    }
    await eachAtOnce(wanted, mostRequests, loadOne, () => goesOn() && !refusal);

    if (finished && known === own && fingerprint) {
      // Going by attempts rather than by the asked symbols also writes back what was merged from
      // storage, so a load of AAPL doesn't erase another window's MSFT.
      const rows = [...attempts].map(([symbol, attempt]) => [symbol, { attempt, rows: candles.get(symbol) }]);
      const shared: Shared = { fingerprint, date: session.date, rows: Object.fromEntries(rows) };
      await storage.set({ [cacheKey]: shared }).catch(() => {});
    }
    if (!goesOn()) throw interruption();
    if (finished % 8) onPartial?.(held());
    if (refusal) throw refusal;
    return held();
  }

  return {
    async load(access, request) {
      const token = finvizApiToken(access);
      if (!token) throw new ServiceError('rights', 'Connecte Finviz Elite pour lire les historiques.');
      const symbols = normalizeFinvizNasdaqSymbols(request.symbols).filter(symbol =>
        nasdaqSymbols.has(symbol),
      );
      if (request.signal?.aborted) throw interruption();
      if (!symbols.length) return new Map();
      // A window that waited finds the minutes of the one before it.
      const run = () => load(token, symbols, request);
      // Reading, merging and writing all happen inside the lock; otherwise two windows could
      // overwrite each other's rows and both ask for the same symbols.
      return withLock('quorvantelis-finviz-nasdaq-minutes', run, { signal: request.signal });
    },
  };
}
