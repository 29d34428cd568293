import type { StockChartSeries } from '../../feeds/chart-history/types';
import { dailyBounds } from '../../feeds/relays/ibkr-bars';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';

/** Whether a provider may be asked for so many days. */
export const isDayCount = (count: number): boolean => Number.isInteger(count) && count >= 1 && count <= 640;

/** The newest days whose regular session had ended by `before`: one a date, the later row, stamped at noon UTC. */
export function closedStockDays(rows: readonly Bar[], before: number, count: number): Bar[] {
  const days = new Map<number, Bar>();
  for (const row of rows) {
    const date = slotStart(row.time, calendarDay);
    const endTime = dailyBounds(date, true)?.end;
    if (endTime !== undefined && endTime <= before)
      days.set(date, { ...row, time: date + calendarDay / 2, endTime });
  }
  return [...days.values()].sort((a, b) => a.time - b.time).slice(-count);
}

/** The days of a stock under the name of their provider. */
export function dailySeries(symbol: string, bars: Bar[], source: string): StockChartSeries {
  return { symbol, contract: symbol, minutes: 1440, bars, source };
}
