/*
 * Loads the price history of one stock from Finviz, choosing between the public site and the
 * trader's Elite access by what the browser allows and which token is at hand. A unit below the
 * day is tried with Elite first; without a result there, the daily readers run in order, public
 * before Elite, until one gives enough closed days. Each reader returns raw candles, and the
 * loader alone cuts them to closed days and decides which series to keep.
 */
import type { StockChartSeries, StockHistoryRequest } from '../../feeds/chart-history/types';
import { miniSources } from '../../feeds/mini/labels';
import { dailyMinutes, isFuture } from '../../feeds/mini/symbols';
import type { Bar } from '../../market-time/types';
import { originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';
import { isCancelled } from '../../shell/net/failures';
import { ServiceError } from '../../shell/net/service-error';
import { closedStockDays, dailySeries, isDayCount } from '../stock-history/closed-days';
import { finvizApiToken } from './access';
import { finvizAddress } from './address';
import { finvizTimeframes, parseFinvizStockHistoryCsv, readFinvizMiniCandles } from './candles';
import { loadEliteCandles, unlessFinal } from './elite-candles';
import { isFinvizAllowed } from './permission';
import { requestFinviz } from './request';
import { finvizAccessKey } from './settings';

/** What the browser must allow for the public history of stocks. */
export const finvizStockHistoryOrigins = (): string[] => originPatterns('finviz');

/**
 * A function, so that each failure gets an error of its own.
 */
const unusable = () => new ServiceError('invalid', 'Historique Finviz inexploitable.');

async function readPublicDays(symbol: string, end: number, { count, signal }: StockHistoryRequest) {
  const address = finvizAddress('finviz', '/api/quote', {
    ticker: symbol,
    instrument: 'stock',
    timeframe: 'd',
  });
  const answer = await requestFinviz(address, { signal, accept: 'application/json', timeoutMs: 25_000 });
  // Read outside the try, so a cancelled or broken transfer keeps its own error; only a failure to
  // parse becomes "invalid".
  const text = await answer.text();
  try {
    // One more, for the day that has not closed yet.
    return readFinvizMiniCandles(JSON.parse(text), { symbol, frame: 'd', now: end, count: count + 1 });
  } catch {
    throw unusable();
  }
}

async function readEliteDays(symbol: string, token: string, { signal }: StockHistoryRequest) {
  const address = finvizAddress('finvizElite', '/quote_export.ashx', { t: symbol, p: 'd', auth: token });
  // The trader waits for this one, unlike for the hundred exports of the index's ranges.
  const answer = await requestFinviz(address, { signal, first: true });
  // Neither the end nor the count is applied here; the caller does that with closedStockDays.
  return parseFinvizStockHistoryCsv(await answer.text(), symbol);
}

/**
 * An access given with the request wins over the stored one, which serves only when the request
 * has null or undefined. A failed storage read counts as no access. Where the host has no
 * permissions interface, the token passes without a check.
 */
async function eliteToken(access: unknown): Promise<string | undefined> {
  const { permissions, storage } = host();
  const stored = await storage.session.get(finvizAccessKey).catch(() => undefined);
  const token = finvizApiToken(access ?? stored?.[finvizAccessKey]);
  return token && (!permissions || (await isFinvizAllowed('finvizElite'))) ? token : undefined;
}

/**
 * The candles of a stock in a unit below the day from Finviz Elite; else its closed days from the public site, or from
 * the trader's Elite export where that has more. Fails with the kind "permission" when neither may be read.
 */
export async function loadFinvizStockHistory(
  symbol: string,
  request: StockHistoryRequest,
): Promise<StockChartSeries> {
  const { count, historyEnd = Number.POSITIVE_INFINITY, minutes = dailyMinutes } = request;
  const isIntraday = finvizTimeframes.has(minutes);
  if (!isDayCount(count) || isFuture(symbol) || !(isIntraday || minutes === dailyMinutes)) throw unusable();
  // Without a historyEnd the minimum is the present moment; a later one can't push the end into
  // the future.
  const end = Math.min(Date.now(), historyEnd);
  const readers: [source: string, read: () => Promise<Bar[]>][] = [];
  if (!host().permissions || (await isFinvizAllowed('finviz')))
    readers.push([miniSources.finviz, () => readPublicDays(symbol, end, request)]);
  const token = await eliteToken(request.access);
  if (token) readers.push([miniSources.eliteHistory, () => readEliteDays(symbol, token, request)]);
  if (!readers.length) {
    const message = 'Autorise Finviz pour compléter l’historique du titre.';
    throw Object.assign(new Error(message), { kind: 'permission' });
  }

  // Any falsy outcome, be it no token, a daily unit or no candles, falls through to the closed
  // days below.
  const intraday =
    token && isIntraday && (await loadEliteCandles(symbol, minutes, token, request).catch(unlessFinal));
  if (intraday) return intraday;

  let best: StockChartSeries | undefined;
  let failure: unknown;
  for (const [source, read] of readers) {
    try {
      const bars = closedStockDays(await read(), end, count);
      // Strictly more days are needed to replace the best series. With a count of 250, 200 public
      // days give way to 220 from Elite, but 200 against 200 keeps the public ones. An empty list
      // never becomes the best.
      if (bars.length > (best?.bars.length ?? 0)) best = dailySeries(symbol, bars, source);
      if (bars.length >= count) break;
    } catch (error) {
      const isQuota = error instanceof ServiceError && error.kind === 'quota';
      // A cancellation ends the search even with a series in hand. A quota error ends it only
      // while there is none, and the next reader is then not tried; otherwise the series already
      // found is returned.
      if (isCancelled(error) || (isQuota && !best)) throw error;
      failure = error;
    }
  }
  // No failure is noted when the readers answered but gave no closed day.
  if (!best) throw failure ?? unusable();
  return best;
}
