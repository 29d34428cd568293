import type { StockChartSeries, StockDaysRequest } from '../../feeds/chart-history/types';
import { equityConId } from '../../feeds/relays/ibkr-equities';
import { soundPrices } from '../../market-time/candles/bars';
import { calendarDay, dateText, newYorkDate } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import type { Bar } from '../../market-time/types';
import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { ServiceError } from '../../shell/net/service-error';
import { closedStockDays, dailySeries, isDayCount } from '../stock-history/closed-days';
import { isEodhdAllowed } from './access';
import { eodhdJson } from './client';

/** The last answer for a symbol, as all windows share it. */
interface EodhdDailyChartCache {
  symbol: string;
  /** The dates that were asked for. */
  from: string;
  to: string;
  fetchedAt: number;
  rows: unknown[];
}

const cacheLife = 6 * 3_600_000;
const mostRows = 1100;
const shortPause = 60_000;
const pauseAfterRefusal = 600_000;

/** From this change of the adjusted close's share in the price on, a day stands before a split; no dividend is so large. */
const leastSplit = 0.3;

/** The days of an answer, whose prices are those of their time, as if every later split had already been made. */
function readRows(rows: readonly unknown[], from: string, to: string): Bar[] {
  const days = rows.flatMap(row => {
    const {
      date,
      open,
      high,
      low,
      close,
      volume,
      adjusted_close: adjusted,
    } = (row ?? {}) as Record<string, number>;
    const text = String(date);
    const time = text >= from && text <= to ? calendarDate(text) : undefined;
    const prices = { o: open, h: high, l: low, c: close };
    if (time === undefined || !soundPrices(prices)) return [];
    const bar: Bar = { time, ...prices, ...(Number.isFinite(volume) && volume >= 0 && { v: volume }) };
    return [{ bar, share: adjusted / close }];
  });
  let split = 1;
  // The last day may itself stand before a split.
  let later = 1;
  return days
    .sort((a, b) => b.bar.time - a.bar.time)
    .map(({ bar, share }) => {
      if (share > 0) {
        if (Math.abs(Math.log2(share / later)) > leastSplit) split *= share / later;
        later = share;
      }
      const scaled = (price: number) => (split === 1 ? price : Number((price * split).toFixed(4)));
      return { ...bar, o: scaled(bar.o), h: scaled(bar.h), l: scaled(bar.l), c: scaled(bar.c) };
    });
}

/**
 * Makes the reader of a stock's closed days at EODHD. It gives nothing where it may not ask, and old days in place of a
 * failure; each request counts against the trader's quota, so answers are kept and failures pause it.
 */
export function createEodhdDailyChart(local: StorageArea, readKey: () => Promise<string | undefined>) {
  let quotaUntil = 0;
  const pausedUntil = new Map<string, number>();

  async function usableKey(): Promise<string | undefined> {
    if (!(await isEodhdAllowed())) return undefined;
    const key = await readKey();
    return key?.toLowerCase() === 'demo' ? undefined : key;
  }

  return async function loadEodhdDailyChart(
    symbol: string,
    { count, historyEnd, signal }: StockDaysRequest,
  ): Promise<StockChartSeries | undefined> {
    if (equityConId(symbol) === undefined || !isDayCount(count)) return undefined;
    const token = await usableKey();
    if (!token) return undefined;
    const now = Date.now();
    const cutoff = Math.min(now, historyEnd);
    const last = newYorkDate(cutoff);
    const [from, to] = [last - (Math.ceil(count * 1.65) + 15) * calendarDay, last].map(dateText);
    const cacheKey = `eodhdDailyChartV1:${symbol}`;

    function seriesOf(rows: readonly unknown[] = []): StockChartSeries | undefined {
      const bars = closedStockDays(readRows(rows, from, to), cutoff, count);
      return bars.length ? dailySeries(symbol, bars, 'EODHD · journalier') : undefined;
    }

    const load = async (): Promise<StockChartSeries | undefined> => {
      const stored = await local.get(cacheKey).catch(() => undefined);
      const found = stored?.[cacheKey] as EodhdDailyChartCache | undefined;
      const cache = found?.symbol === symbol && Array.isArray(found.rows) ? found : undefined;
      const known = seriesOf(cache?.rows);
      const isFresh = cache && cache.from <= from && cache.to >= to && now - cache.fetchedAt < cacheLife;
      if (isFresh || now < Math.max(quotaUntil, pausedUntil.get(symbol) ?? 0)) return known;
      try {
        const query = { from, to, period: 'd', order: 'a' };
        const rows = await eodhdJson(`eod/${symbol}.US`, query, { token, signal, timeoutMs: 8000 });
        if (!Array.isArray(rows) || rows.length > mostRows)
          throw new ServiceError('invalid', `Historique EODHD inexploitable pour ${symbol}.`);
        const record: EodhdDailyChartCache = { symbol, from, to, fetchedAt: now, rows };
        await local.set({ [cacheKey]: record }).catch(() => {});
        return seriesOf(rows);
      } catch (error) {
        const { kind, retryAt } = error as Partial<ServiceError>;
        if (kind === 'quota') quotaUntil = retryAt ?? now + shortPause;
        if (signal.aborted) throw error;
        pausedUntil.set(symbol, now + (kind === 'rights' ? pauseAfterRefusal : shortPause));
        if (known) return known;
        throw error;
      }
    };

    // A second window finds what the first one has just read.
    return withLock(cacheKey, load, { signal });
  };
}
