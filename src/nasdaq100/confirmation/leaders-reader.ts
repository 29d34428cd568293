import { ndxConstituents, ndxWeightStorageKey } from '../../market-time/nasdaq-roster';
import { host } from '../../shell/host';
import { fetchNasdaqBiasQuotes, readNasdaqBiasFeed } from '../quotes/bias-feed';
import type { NasdaqQuotes } from '../quotes/quote';
import { cashSession, type LeadersReading, nasdaqTopTenBias, strongest } from './leaders-reading';

const pollPause = 30_000;
const failurePause = 60_000;
const pollLimit = 9_000;

const roster: ReadonlyMap<string, number> = new Map(
  ndxConstituents.map(([symbol, , weight]) => [symbol, weight]),
);

/** Whatever of these changes, the quotes may come from elsewhere or count otherwise. */
const sourceKeys = ['nasdaq100Alpaca', 'ibkrRelaySession', ndxWeightStorageKey];

/** Follows the heaviest companies of the Nasdaq-100 while somebody asks for them. */
export interface NasdaqLeaders {
  /** What they say now; asks for fresh quotes when it is time, and never waits for them. */
  read(now: number): LeadersReading | undefined;
  /** Gives up the quotes that are being read. */
  cancel(): void;
}

/** Makes the reader of the heaviest companies; `update` asks for a panel pass. */
export function setupNasdaqLeadersBias(update: () => void): NasdaqLeaders {
  let quotes: NasdaqQuotes = new Map();
  let weights = roster;
  let poll: AbortController | undefined;
  let nextPoll = 0;

  async function readQuotes(own: AbortController, now: number): Promise<void> {
    const { auth, weights: observed } = await readNasdaqBiasFeed();
    if (poll !== own || !auth) return;
    weights = observed?.size ? observed : roster;
    const signal = AbortSignal.any([own.signal, AbortSignal.timeout(pollLimit)]);
    const symbols = strongest(weights).map(([symbol]) => symbol);
    const found = await fetchNasdaqBiasQuotes(symbols, auth, now, signal);
    // Some sources give what they have when their time is over.
    signal.throwIfAborted();
    if (poll === own) quotes = found;
  }

  async function start(now: number): Promise<void> {
    const own = new AbortController();
    poll = own;
    nextPoll = Date.now() + pollPause;
    try {
      await readQuotes(own, now);
    } catch {
      if (poll === own) nextPoll = Date.now() + failurePause;
    }
    if (poll !== own) return;
    poll = undefined;
    update();
  }

  function cancel(): void {
    poll?.abort();
    poll = undefined;
  }

  host().storage.onChanged.addListener(changes => {
    if (!sourceKeys.some(key => key in changes)) return;
    cancel();
    quotes = new Map();
    nextPoll = 0;
    update();
  });

  return {
    read(now) {
      if (!cashSession(now)) return undefined;
      if (!poll && Date.now() >= nextPoll) void start(now);
      return nasdaqTopTenBias(weights, quotes, now);
    },
    cancel,
  };
}
