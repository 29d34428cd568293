/*
 * Reads stock prices from Alpaca in two ways: snapshots with the last trade and two daily bars,
 * and bars of one minute for the recent past. Both go through ask, which adds the account's
 * headers and turns a refused answer into an error. Snapshots become quotes with their change
 * since the session before, and they keep the daily bars so that candles can be made from them.
 * The minutes come back with the span they cover, so a caller can tell a quiet minute from one
 * that wasn't read.
 */
import { soundPrices } from '../../market-time/candles/bars';
import { minute, sessionClock } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { endpoints } from '../../shell/endpoints';
import { request } from '../../shell/net/request';
import type { DailyBar, NasdaqQuote } from './quote';

/** The trader's Alpaca account, and which of its feeds to read. */
export interface AlpacaCredentials {
  key: string;
  secret: string;
  feed: string;
}

/** The feed whose quotes come a quarter of an hour late. */
export const delayedAlpacaFeed = 'delayed_sip';

interface AlpacaBar {
  t: string;
  o: number;
  h: number;
  l: number;
  c: number;
}

/**
 * Each part may be missing, and the functions below cope with that.
 */
interface AlpacaSnapshot {
  latestTrade?: { t: string; p: number };
  prevDailyBar?: AlpacaBar;
  dailyBar?: AlpacaBar;
}

const delay = 15 * minute;
/**
 * A candle of 60 minutes with the 60 before it as reference needs 120. The other 15 leave room for
 * a stock whose last trade is older than the end of the span.
 */
const minutesRead = 135;
/**
 * Symbols per snapshot request: 101 symbols make two requests, starting at 0 and 60.
 */
const batchSize = 60;

function ask(
  path: string,
  query: Record<string, string>,
  { key, secret }: AlpacaCredentials,
  failure: string,
  signal?: AbortSignal,
) {
  const headers = { 'APCA-API-KEY-ID': key, 'APCA-API-SECRET-KEY': secret };
  const address = `${endpoints.alpaca.url}${path}?${new URLSearchParams(query)}`;
  return request(address, { headers, signal }, async response => {
    if (!response.ok) throw new Error(failure);
    return response.json();
  });
}

/**
 * A missing bar or an unreadable time is dropped, so the result holds none, one or two days.
 */
function dailyBars({ prevDailyBar, dailyBar }: AlpacaSnapshot): DailyBar[] {
  return [prevDailyBar, dailyBar].flatMap(bar => {
    const time = Date.parse(bar?.t ?? '');
    return bar && Number.isFinite(time) ? [{ ...bar, date: sessionClock(time).date }] : [];
  });
}

/** The last trade of a stock against the close of the session before it. */
export function stockChange(snapshot: AlpacaSnapshot): NasdaqQuote | undefined {
  // Without a positive price and a readable time there is no quote at all.
  const price = snapshot.latestTrade?.p;
  const time = Date.parse(snapshot.latestTrade?.t ?? '');
  if (!(price! > 0) || !Number.isFinite(time)) return undefined;
  const { date } = sessionClock(time);
  // The reference is the newest close dated before the trade, whichever bar holds it. For a trade
  // on the 12th with bars of the 11th and 12th that is the 11th; if the bars are still those of
  // the 10th and 11th, it is the 11th again.
  const reference = dailyBars(snapshot)
    .filter(bar => bar.date < date && bar.c > 0)
    .reduce<DailyBar | undefined>((last, bar) => (last && last.date > bar.date ? last : bar), undefined)?.c;
  // The price is still worth showing when no earlier close is known.
  if (!reference) return { price, time };
  const change = price! - reference;
  // A price of 102 against a close of 100 gives a change of 2 and 2 per cent.
  return { price, time, change, percent: (change / reference) * 100 };
}

/** Reads the last trades of some stocks with their last two days. */
export async function fetchNasdaqSnapshots(
  symbols: readonly string[],
  credentials: AlpacaCredentials,
  signal?: AbortSignal,
): Promise<Map<string, NasdaqQuote>> {
  const starts = Array.from(
    { length: Math.ceil(symbols.length / batchSize) },
    (_, batch) => batch * batchSize,
  );
  // The batches run side by side, and one that fails makes the whole reading fail.
  const answers = await Promise.all(
    starts.map(start => {
      const batch = symbols.slice(start, start + batchSize);
      const query = { symbols: batch.join(','), feed: credentials.feed, currency: 'USD' };
      return ask('/v2/stocks/snapshots', query, credentials, 'Erreur Alpaca.', signal);
    }),
  );
  const quotes = new Map<string, NasdaqQuote>();
  for (const answer of answers)
    for (const [symbol, snapshot] of Object.entries<AlpacaSnapshot>(answer ?? {})) {
      const quote = snapshot && stockChange(snapshot);
      if (quote) quotes.set(symbol, { ...quote, daily: dailyBars(snapshot) });
    }
  return quotes;
}

/** Reads bars of some stocks, page after page. */
export async function fetchAlpacaBars(
  symbols: readonly string[],
  credentials: AlpacaCredentials,
  span: { timeframe: string; start: number; end: number },
  signal?: AbortSignal,
): Promise<Map<string, AlpacaBar[]>> {
  const bars = new Map<string, AlpacaBar[]>();
  const seen = new Set<string>();
  const query: Record<string, string> = {
    symbols: symbols.join(','),
    timeframe: span.timeframe,
    feed: credentials.feed,
    start: new Date(span.start).toISOString(),
    end: new Date(span.end).toISOString(),
    limit: '10000',
  };
  for (;;) {
    const page = await ask('/v2/stocks/bars', query, credentials, 'Historique Alpaca indisponible.', signal);
    // A stock's bars may continue on the next page, so rows are added to those already there.
    for (const [symbol, rows] of Object.entries<AlpacaBar[]>(page?.bars ?? {}))
      bars.set(symbol, [...(bars.get(symbol) ?? []), ...rows]);
    const next: string | undefined = page?.next_page_token;
    if (!next) return bars;
    // A token that comes back would make the loop turn for ever.
    if (seen.has(next)) throw new Error('Pagination Alpaca répétée.');
    seen.add(next);
    query.page_token = next;
  }
}

/** Bars of one minute by symbol, and the span that they cover. */
export interface AlpacaMinutes {
  bars: Map<string, Bar[]>;
  start: number;
  end: number;
}

/** Reads the last two hours before a time, as far as the account's feed may tell them. */
export async function fetchAlpacaMinutes(
  symbols: readonly string[],
  credentials: AlpacaCredentials,
  asOf: number,
  signal?: AbortSignal,
): Promise<AlpacaMinutes> {
  // For the delayed feed the span ends at least 15 minutes before now, even if asOf is later.
  const latest = credentials.feed === delayedAlpacaFeed ? Math.min(asOf, Date.now() - delay) : asOf;
  // Only whole minutes count: 10:07:40 gives an end of 10:07 and a start of 07:52.
  const end = Math.floor(latest / minute) * minute;
  const start = end - minutesRead * minute;
  // One millisecond less keeps out the bar that begins at the end itself, which isn't part of the
  // span.
  const span = { timeframe: '1Min', start, end: end - 1 };
  const bars = new Map<string, Bar[]>();
  for (const [symbol, rows] of await fetchAlpacaBars(symbols, credentials, span, signal)) {
    const minutes = rows.map(({ t, o, h, l, c }) => ({ time: Date.parse(t), o, h, l, c }));
    // Bars with an unreadable time or unsound prices are left out, so a symbol may end up with an
    // empty list. Sorting matters because a candle takes its open from the first bar and its close
    // from the last.
    const sound = minutes.filter(bar => Number.isFinite(bar.time) && soundPrices(bar));
    bars.set(
      symbol,
      sound.sort((a, b) => a.time - b.time),
    );
  }
  return { bars, start, end };
}
