import { nthWeekday } from './cash-calendar';
import { calendarDay, tradingDate } from './clock';

const friday = 5;

/**
 * The expiry (YYYYMM) that the Nasdaq-100 index futures trade at a time: they roll on the Monday before the third
 * Friday of the quarter's last month, when the trading day of that Monday begins.
 */
export function leadIndexMonth(now: number): string {
  const traded = new Date(tradingDate(now));
  const year = traded.getUTCFullYear();
  const quarterEnd = Math.floor(traded.getUTCMonth() / 3) * 3 + 2;
  const rolled = traded.getTime() >= nthWeekday(year, quarterEnd, friday, 3) - 4 * calendarDay;
  const lead = new Date(Date.UTC(year, quarterEnd + (rolled ? 3 : 0), 1));
  return `${lead.getUTCFullYear()}${String(lead.getUTCMonth() + 1).padStart(2, '0')}`;
}
