import { nthWeekday } from './cash-calendar';
import { calendarDay, isWeekend, tradingDate } from './clock';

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
  return monthText(year, quarterEnd + (rolled ? 3 : 0));
}

/**
 * The delivery (YYYYMM) that micro crude oil trades at a time: that of the next month, and from the fourth weekday
 * before the 25th the one after it. A 25th at the weekend brings this forward by a weekday.
 */
export function leadOilMonth(now: number): string {
  const traded = tradingDate(now);
  const today = new Date(traded);
  const [year, month] = [today.getUTCFullYear(), today.getUTCMonth()];
  let roll = Date.UTC(year, month, 25);
  for (let left = isWeekend(roll) ? 5 : 4; left > 0; ) {
    roll -= calendarDay;
    if (!isWeekend(roll)) left--;
  }
  return monthText(year, month + (traded >= roll ? 2 : 1));
}

/** A month, counted from 0 and beyond the year's end too, as YYYYMM. */
function monthText(year: number, month: number): string {
  return new Date(Date.UTC(year, month)).toISOString().slice(0, 7).replace('-', '');
}
