import { calendarDay, minute } from '../../market-time/time/clock';
import { pause } from '../../shell/abortable';
import { messageOf } from '../../shell/net/failures';
import { hasBars, type ReplayData } from '../data/types';
import type { Loads } from '../dialog/loads';
import { replayBrokerInstruments } from './instruments';
import { loadBrokerReplay } from './load-broker';
import { createPreviews } from './previews';
import type { BrokerReaders } from './types';

/** The running replay as the watchlist sees it. `Saved` is an instrument's simulated account. */
export interface WatchedReplay<Saved> {
  status(): { clock: number; playing: boolean } | undefined;
  getFrame(): string;
  /** Why the instrument can't change now. */
  canSwitchInstrument(): string | undefined;
  getReplayState(): Saved | undefined;
  /** Replays other data at the same clock. */
  switchTo(data: ReplayData, previousState: Saved | undefined): void;
}

/** What the watchlist of a replay needs. */
export interface WatchlistContext<Saved> {
  replay: WatchedReplay<Saved>;
  readers: BrokerReaders;
  loads: Loads;
  /** The selection, the symbol on its way or a preview has changed. */
  changed(): void;
  switched(symbol: string): void;
}

/** A stream with less than this ahead of the clock has the relay to itself. */
const safeLead = 10_000;

/** The instruments of one IBKR replay, each with an account of its own, and the change from one to another. */
export function openWatchlist<Saved>(
  first: ReplayData,
  firstSymbol: string,
  context: WatchlistContext<Saved>,
) {
  const { replay, readers, loads, changed } = context;
  const life = new AbortController();
  const range = { start: first.start, end: first.plannedEnd! };
  const entries = new Map<string, { data: ReplayData; saved?: Saved }>([[firstSymbol, { data: first }]]);
  const dataOf = (symbol: string) => entries.get(symbol)?.data;
  const previews = createPreviews({ readers, range, signal: life.signal, dataOf, changed });
  let selected = firstSymbol;
  let pending: { symbol: string } | undefined;

  async function load(symbol: string, count: number, signal: AbortSignal): Promise<ReplayData | undefined> {
    const loaded = await loadBrokerReplay({
      source: 'ibkr',
      instrument: symbol,
      start: range.start,
      minutes: (range.end - range.start) / minute,
      count,
      frame: replay.getFrame(),
      resolution: first.executionPeriod === 1000 ? '1s' : '1m',
      progressive: true,
      deferDaily: true,
      signal,
      read: request => previews.readPage(symbol, request),
      readDaily: readers.readDaily,
    });
    return hasBars(loaded) ? { ...loaded, startingBalance: first.startingBalance } : undefined;
  }

  function lagsBehind({ buffer }: ReplayData): boolean {
    const status = replay.status();
    if (!status || !buffer || buffer.done) return false;
    return buffer.end < status.clock || (buffer.end === status.clock && status.playing);
  }

  async function change(symbol: string, count: number, signal: AbortSignal): Promise<string | undefined> {
    const data = dataOf(symbol) ?? (await load(symbol, count, signal));
    if (!data) return `${symbol} · aucune bougie IBKR dans la période du Replay.`;
    if (!entries.has(symbol)) entries.set(symbol, { data });
    while (lagsBehind(data)) await data.buffer!.next(signal);
    signal.throwIfAborted();
    // The replay went on meanwhile, and so may its trader have.
    const refusal = replay.canSwitchInstrument();
    if (refusal) return refusal;
    entries.get(selected)!.saved = replay.getReplayState();
    selected = symbol;
    replay.switchTo(data, entries.get(symbol)!.saved);
    context.switched(symbol);
    return undefined;
  }

  function isRelayBusy(): boolean {
    const status = replay.status();
    const { buffer } = dataOf(selected)!;
    const isStreaming = status?.playing && buffer && !buffer.done && !buffer.error;
    return pending !== undefined || Boolean(isStreaming && buffer.end - status.clock < safeLead);
  }

  return {
    selected: () => selected,
    pendingSymbol: () => pending?.symbol,
    read: previews.read,

    /** Replays another instrument at the same clock. Gives the text of a refusal or a failure. */
    async selectInstrument(symbol: string, count: number): Promise<string | undefined> {
      loads.abort();
      if (!replayBrokerInstruments('ibkr').includes(symbol))
        return `${symbol} · cet instrument ne figure pas dans le sélecteur du replay IBKR.`;
      if (symbol === selected) return undefined;
      const refusal = replay.canSwitchInstrument();
      if (refusal) return refusal;
      const mine = { symbol };
      pending = mine;
      changed();
      const answer = await loads
        .run(signal => change(symbol, count, AbortSignal.any([signal, life.signal])))
        .catch(error => (life.signal.aborted ? undefined : `${symbol} · ${messageOf(error)}`));
      if (pending === mine) pending = undefined;
      changed();
      return answer;
    },

    /** Reads the first day of some symbols in the background, one after the other. */
    async preview(symbols: readonly string[]): Promise<void> {
      for (const symbol of new Set(symbols)) {
        while (!life.signal.aborted && isRelayBusy()) await pause(500);
        if (symbol !== firstSymbol)
          await previews.previewInstrument(symbol, Math.min(range.end, range.start + calendarDay));
      }
    },

    close: () => life.abort(),
  };
}

/** The instruments of one IBKR replay. */
export type Watchlist = ReturnType<typeof openWatchlist>;
