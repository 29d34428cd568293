/*
 * Chooses where quotes come from and reads them from that source. The stored preference, the
 * relay's code and the observed weights are put together first; the resulting auth then decides
 * between Google Finance, Alpaca and the IBKR relay. Each path ends in the same map of quotes by
 * symbol, in which a stock without a quote is simply absent. Alpaca's quotes also get their
 * candles here.
 */
import { ndxWeightStorageKey } from '../../market-time/nasdaq-roster';
import { weightMap } from '../../market-time/nasdaq-weights';
import { host } from '../../shell/host';
import {
  type AlpacaCredentials,
  delayedAlpacaFeed,
  fetchAlpacaMinutes,
  fetchNasdaqSnapshots,
} from './alpaca';
import { nasdaqMinuteCandles, nasdaqSessionCandles } from './candles';
import { GoogleFinanceError, googleFinanceQuote } from './google';
import { fetchIBKRSnapshots } from './ibkr';
import type { NasdaqQuote } from './quote';

/** Where the quotes of the heaviest companies come from, with what opens the way to them. */
export type NasdaqFeedAuth =
  | { provider: 'ibkr'; code?: string }
  | { provider: 'google' }
  | ({ provider?: 'alpaca' } & AlpacaCredentials);

/** The source of the quotes, and the weights that were observed. Without weights the built-in ones count. */
export interface NasdaqBiasFeed {
  auth?: NasdaqFeedAuth;
  weights?: Map<string, number>;
}

const preferenceKey = 'nasdaq100Alpaca';
const relayCodeKey = 'ibkrRelaySession';
/**
 * How many Google pages are asked for at the same time.
 */
const googleBatch = 4;

function observedWeights(record: unknown): Map<string, number> | undefined {
  try {
    // A record that weightMap rejects with an error counts as no weights, so the feed can still be
    // read.
    return weightMap((record as { entries?: unknown } | undefined)?.entries);
  } catch {
    return undefined;
  }
}

/** Reads which source the trader prefers; the relay serves whoever has one and prefers nothing else. */
export async function readNasdaqBiasFeed(): Promise<NasdaqBiasFeed> {
  const { session, local } = host().storage;
  const [shared, kept] = await Promise.all([
    session.get([preferenceKey, relayCodeKey]),
    local.get([preferenceKey, ndxWeightStorageKey]),
  ]);
  // A preference in session storage wins over the one kept locally.
  const stored = (shared[preferenceKey] ?? kept[preferenceKey]) as
    | NasdaqFeedAuth
    | { provider: 'finviz' }
    | undefined;
  // Finviz isn't a source that this module reads, so that choice counts as no preference.
  const preference = stored?.provider === 'finviz' ? undefined : stored;
  const relayCode = shared[relayCodeKey] as string | undefined;
  const weights = observedWeights(kept[ndxWeightStorageKey]);
  // The relay needs a code and a trader who prefers it or nothing. With a code but a preference
  // for Google or Alpaca, that preference stands.
  if (!relayCode || (preference && preference.provider !== 'ibkr')) return { auth: preference, weights };
  // The preference's own code comes first; a missing or empty one gives way to the relay's.
  return { auth: { provider: 'ibkr', code: preference?.code || relayCode }, weights };
}

async function googleQuotes(symbols: readonly string[], signal?: AbortSignal) {
  const quotes = new Map<string, NasdaqQuote>();
  // Groups are read one after another, so that a refusal can stop the rest: ten symbols make
  // groups of 4, 4 and 2.
  for (let start = 0; start < symbols.length; start += googleBatch) {
    const batch = symbols.slice(start, start + googleBatch);
    // One failed page doesn't cost the others of its group.
    const pages = await Promise.allSettled(batch.map(symbol => googleFinanceQuote(symbol, signal)));
    for (const [index, page] of pages.entries())
      if (page.status === 'fulfilled') quotes.set(batch[index], page.value);
    const isRefused = pages.some(
      page =>
        page.status === 'rejected' && page.reason instanceof GoogleFinanceError && page.reason.status === 429,
    );
    // Status 429 means too many requests, so no further group is tried. The quotes found so far
    // are still returned.
    if (isRefused || signal?.aborted) break;
  }
  return quotes;
}

async function alpacaQuotes(
  symbols: readonly string[],
  credentials: AlpacaCredentials,
  now: number,
  signal?: AbortSignal,
) {
  // Minutes are an extra: if they fail, the quotes keep their session candles. If the snapshots
  // fail, the whole reading does.
  const [quotes, minutes] = await Promise.all([
    fetchNasdaqSnapshots(symbols, credentials, signal),
    fetchAlpacaMinutes(symbols, credentials, now, signal).catch(() => undefined),
  ]);
  const delayed = credentials.feed === delayedAlpacaFeed;
  for (const [symbol, quote] of quotes) {
    const bars = minutes?.bars.get(symbol);
    // The two sets use different periods, so neither overwrites the other. Spreading undefined or
    // 0 adds nothing, which covers a stock without minutes.
    const candles = {
      ...nasdaqSessionCandles(quote.daily ?? [], quote.time!),
      ...(minutes && bars?.length && nasdaqMinuteCandles(bars, quote.time!, minutes)),
    };
    quotes.set(symbol, { ...quote, candles, delayed });
  }
  return quotes;
}

/** Reads the quotes of some stocks; those that the source can't quote are missing. */
export async function fetchNasdaqBiasQuotes(
  symbols: readonly string[],
  auth: NasdaqFeedAuth,
  now: number,
  signal?: AbortSignal,
): Promise<Map<string, NasdaqQuote>> {
  if (auth.provider === 'google') return googleQuotes(symbols, signal);
  // A missing provider means Alpaca, so the test is for what isn't the relay.
  if (auth.provider !== 'ibkr') return alpacaQuotes(symbols, auth, now, signal);
  // Without a code the relay can't be asked, and the result is empty rather than an error.
  if (!auth.code) return new Map();
  const { connected, quotes } = await fetchIBKRSnapshots(symbols, auth.code, signal);
  // Quotes from a relay that has lost its broker are dropped.
  return connected ? quotes : new Map();
}
