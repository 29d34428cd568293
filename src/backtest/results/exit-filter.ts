import { calendarDay, sessionClock } from '../../market-time/time/clock';
import type { BacktestTrade } from '../run/types';

/** What the exit of a trade must match; an empty text asks nothing. */
export type ExitFilter = Record<'hour' | 'day' | 'week' | 'month' | 'year', string>;

/** The New York date of a time, its hour, its weekday from Sunday and its ISO week. */
export function dateParts(time: number) {
  const { date, minute } = sessionClock(time);
  const midnight = Date.parse(date);
  const day = new Date(midnight).getUTCDay();
  const thursday = midnight + (4 - (day || 7)) * calendarDay;
  const year = new Date(thursday).getUTCFullYear();
  const week = Math.ceil(((thursday - Date.UTC(year, 0, 1)) / calendarDay + 1) / 7);
  return {
    date,
    hour: String(Math.floor(minute / 60)),
    day: String(day),
    week: `${year}-W${String(week).padStart(2, '0')}`,
  };
}

/** The trades whose exit passes a filter. */
export function filterTrades(trades: BacktestTrade[], filter: ExitFilter): BacktestTrade[] {
  if (!Object.values(filter).some(Boolean)) return trades;
  return trades.filter(({ exitTime }) => {
    const parts = dateParts(exitTime);
    return (
      (['hour', 'day', 'week'] as const).every(name => !filter[name] || filter[name] === parts[name]) &&
      parts.date.startsWith(filter.month) &&
      parts.date.startsWith(filter.year)
    );
  });
}
