import type { StockChartSeries, StockDaysRequest } from '../../feeds/chart-history/types';
import type { Bar } from '../../market-time/types';
import { originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';
import { isCancelled } from '../../shell/net/failures';
import { ServiceError } from '../../shell/net/service-error';
import { closedStockDays, dailySeries, isDayCount } from '../stock-history/closed-days';
import { finvizApiToken } from './access';
import { finvizAddress } from './address';
import { parseFinvizStockHistoryCsv, readFinvizMiniCandles } from './candles';
import { isFinvizAllowed } from './permission';
import { requestFinviz } from './request';
import { finvizAccessKey } from './settings';

/** What the browser must allow for the public history of stocks. */
export const finvizStockHistoryOrigins = (): string[] => originPatterns('finviz');

const unusable = () => new ServiceError('invalid', 'Historique Finviz inexploitable.');

async function readPublicDays(symbol: string, end: number, { count, signal }: StockDaysRequest) {
  const address = finvizAddress('finviz', '/api/quote', {
    ticker: symbol,
    instrument: 'stock',
    timeframe: 'd',
  });
  const answer = await requestFinviz(address, { signal, accept: 'application/json', timeoutMs: 25_000 });
  const text = await answer.text();
  try {
    // One more, for the day that has not closed yet.
    return readFinvizMiniCandles(JSON.parse(text), { symbol, frame: 'd', now: end, count: count + 1 });
  } catch {
    throw unusable();
  }
}

async function readEliteDays(symbol: string, token: string, { signal }: StockDaysRequest) {
  const address = finvizAddress('finvizElite', '/quote_export.ashx', { t: symbol, p: 'd', auth: token });
  // The trader waits for this one, unlike for the hundred exports of the index's ranges.
  const answer = await requestFinviz(address, { signal, first: true });
  return parseFinvizStockHistoryCsv(await answer.text(), symbol);
}

async function eliteToken(): Promise<string | undefined> {
  const { permissions, storage } = host();
  const stored = await storage.session.get(finvizAccessKey).catch(() => undefined);
  const token = finvizApiToken(stored?.[finvizAccessKey]);
  return token && (!permissions || (await isFinvizAllowed('finvizElite'))) ? token : undefined;
}

/**
 * The closed days of a stock from the public site, or from the trader's Elite export where that has more. Fails with
 * the kind "permission" when neither may be read.
 */
export async function loadFinvizStockHistory(
  symbol: string,
  request: StockDaysRequest,
): Promise<StockChartSeries> {
  const { count, historyEnd } = request;
  if (!isDayCount(count)) throw unusable();
  const end = Math.min(Date.now(), historyEnd);
  const readers: [source: string, read: () => Promise<Bar[]>][] = [];
  if (!host().permissions || (await isFinvizAllowed('finviz')))
    readers.push(['Finviz différé', () => readPublicDays(symbol, end, request)]);
  const token = await eliteToken();
  if (token) readers.push(['Finviz Elite · historique', () => readEliteDays(symbol, token, request)]);
  if (!readers.length) {
    const message = 'Autorise Finviz pour compléter l’historique du titre.';
    throw Object.assign(new Error(message), { kind: 'permission' });
  }

  let best: StockChartSeries | undefined;
  let failure: unknown;
  for (const [source, read] of readers) {
    try {
      const bars = closedStockDays(await read(), end, count);
      if (bars.length > (best?.bars.length ?? 0)) best = dailySeries(symbol, bars, source);
      if (bars.length >= count) break;
    } catch (error) {
      const isQuota = error instanceof ServiceError && error.kind === 'quota';
      if (isCancelled(error) || (isQuota && !best)) throw error;
      failure = error;
    }
  }
  if (!best) throw failure ?? unusable();
  return best;
}
