import { calendarDay, newYorkDate, sessionClock } from './clock';

const eveningSession = 18 * 60;

/**
 * The expiry (YYYYMM) that the Nasdaq-100 index futures trade at a time: they roll on the Monday before the third
 * Friday of the quarter's last month, when the trading day of that Monday begins.
 */
export function leadIndexMonth(now: number): string {
  const isEvening = sessionClock(now).minute >= eveningSession;
  const traded = new Date(newYorkDate(now) + (isEvening ? calendarDay : 0));
  const year = traded.getUTCFullYear();
  const quarterEnd = Math.floor(traded.getUTCMonth() / 3) * 3 + 2;
  const firstWeekday = new Date(Date.UTC(year, quarterEnd, 1)).getUTCDay();
  const thirdFriday = 15 + ((5 - firstWeekday + 7) % 7);
  const rolled = traded.getTime() >= Date.UTC(year, quarterEnd, thirdFriday - 4);
  const lead = new Date(Date.UTC(year, quarterEnd + (rolled ? 3 : 0), 1));
  return `${lead.getUTCFullYear()}${String(lead.getUTCMonth() + 1).padStart(2, '0')}`;
}
