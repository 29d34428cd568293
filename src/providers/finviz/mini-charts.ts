/*
 * Turns three kinds of Finviz answers into candles or last prices: the candles of one future, a
 * list of futures, and the screener's HTML page. Each loader builds an address, sends the request
 * with the caller's signal and checks the answer before use. An answer of the wrong shape throws
 * the shared candle error in the candle and stock paths, while a single market or stock without a
 * sound price is just absent from the returned map.
 */
import type { StockChartSeries } from '../../feeds/chart-history/types';
import { miniSources } from '../../feeds/mini/labels';
import { finvizFuturesSymbols } from '../../feeds/mini/symbols';
import { finvizAddress } from './address';
import { finvizTimeframes, readFinvizMiniCandles, unusableCandles } from './candles';
import { type FinvizRequest, requestFinviz } from './request';

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // A syntax error becomes the same error as unusable candles, so callers have one failure to
    // handle for broken and for unfit answers.
    throw unusableCandles();
  }
}

/** Reads an answer of Finviz that must be JSON. */
export async function requestFinvizJson(address: string, request: FinvizRequest): Promise<unknown> {
  const answer = await requestFinviz(address, { ...request, accept: 'application/json' });
  return parseJson(await answer.text());
}

/**
 * Number.isFinite converts nothing, so the string "201.5" is refused just like NaN, Infinity, 0
 * and null.
 */
const isPrice = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;

/** The delayed candles of the market behind a micro future. */
export async function loadFinvizMiniCandles(
  symbol: string,
  minutes: number,
  { signal, replayEnd }: { signal: AbortSignal; replayEnd?: number },
): Promise<StockChartSeries> {
  const timeframe = finvizTimeframes.get(minutes);
  // hasOwn keeps inherited names such as "toString" from passing as symbols. Both checks come
  // before the request, so an unknown symbol or length costs no traffic.
  if (!Object.hasOwn(finvizFuturesSymbols, symbol) || !timeframe) throw unusableCandles();
  const ticker = finvizFuturesSymbols[symbol];
  const address = finvizAddress('finviz', '/api/quote', { ticker, instrument: 'futures', timeframe });
  const reply = await requestFinvizJson(address, { signal });
  const bars = readFinvizMiniCandles(reply, { symbol: ticker, frame: timeframe, historyEnd: replayEnd });
  return { symbol, contract: ticker, minutes, bars, source: miniSources.finviz };
}

/** The delayed last prices of the markets behind some micro futures. */
export async function loadFinvizMiniFutures(
  symbols: readonly string[],
  signal: AbortSignal,
): Promise<Map<string, number>> {
  const address = finvizAddress('finviz', '/api/futures_all', { timeframe: '0' });
  const page = (await requestFinvizJson(address, { signal })) as Record<
    string,
    { ticker?: unknown; last?: unknown } | null
  > | null;
  const prices = new Map<string, number>();
  for (const symbol of symbols) {
    const root = finvizFuturesSymbols[symbol];
    const market = page?.[root];
    // The entry must name the same ticker as its key. The price is stored under the micro symbol
    // that was asked for, not under the market's ticker.
    if (market && market.ticker === root && isPrice(market.last)) prices.set(symbol, market.last);
  }
  return prices;
}

type ScreenerRow = { text?: { ticker?: string }; numbers?: { price?: unknown } } | null;

/** The prices of some stocks in the data of the public screener's page. */
export function parseFinvizMiniStocks(markup: string, symbols: readonly string[]): Map<string, number> {
  const page = new DOMParser().parseFromString(markup, 'text/html');
  const script = page.querySelector('script[type="application/json"][data-ssr-props]');
  // Without the script the text is 'null', which parses to null and fails the check of the rows
  // below, instead of raising a TypeError here.
  const props = parseJson(script?.textContent ?? 'null') as { data?: { rows?: ScreenerRow[] } } | null;
  const rows = props?.data?.rows;
  if (!Array.isArray(rows)) throw unusableCandles();
  const prices = new Map<string, number>();
  for (const row of rows) {
    const [ticker = '', price] = [row?.text?.ticker, row?.numbers?.price];
    // If a ticker comes in two sound rows, the later price wins.
    if (symbols.includes(ticker) && isPrice(price)) prices.set(ticker, price);
  }
  return prices;
}

/** The delayed last prices of one to ten stocks. */
export async function loadFinvizMiniStocks(
  symbols: readonly string[],
  signal: AbortSignal,
): Promise<Map<string, number>> {
  const address = finvizAddress('finviz', '/screener/stocks', { v: '111', t: symbols.join(',') });
  const answer = await requestFinviz(address, { signal, accept: 'text/html' });
  return parseFinvizMiniStocks(await answer.text(), symbols);
}
