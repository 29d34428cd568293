import { nyCashClose } from '../../src/market-time/time/cash-calendar';
import { calendarDay, dateText, inNewYork, newYorkDate } from '../../src/market-time/time/clock';
import type { TapeBar } from '../market/tape';
import { Random } from '../random';
import { type Company, companies, dayOf } from './finviz-companies';

const year = 372 * calendarDay;
const opening = 9 * 60 + 30;
const minute = 60_000;

const companyOf = (ticker: string) => companies.find(({ symbol }) => symbol === ticker);
const isOpen = (date: number) => nyCashClose(dateText(date), date) !== undefined;

/** Some stocks have come a long way in a year, up or down: they make new highs and lows. */
const trendOf = ({ place }: Company, daysAgo: number) =>
  1 - (new Random(57, place).normal() * 0.3 * daysAgo) / 365;

/** How a day had gone when it closed. */
const closedDay = (company: Company, date: number) => dayOf(company, inNewYork(date, 16 * 60));

/** The export of a stock's days, as a CSV text. */
export function dailyExport(ticker: string, now: number): string {
  const company = companyOf(ticker);
  const rows: string[] = ['Date,Open,High,Low,Close,Volume'];
  const today = newYorkDate(now);
  for (let date = today - year; company && date <= today; date += calendarDay) {
    if (!isOpen(date) || inNewYork(date, opening) > now) continue;
    const { open, high, low, price, volume } =
      date === today ? dayOf(company, now) : closedDay(company, date);
    const [, month, day] = dateText(date).split('-').map(Number);
    const trend = trendOf(company, (today - date) / calendarDay);
    const written = `${month}/${day}/${new Date(date).getUTCFullYear()}`;
    rows.push(
      [written, ...[open, high, low, price].map(value => (value * trend).toFixed(2)), volume].join(','),
    );
  }
  return rows.join('\r\n');
}

/** Days, each given at its date, as the service's charts get them. */
export function dailyCandles(ticker: string, days: readonly TapeBar[]): string {
  const [open, high, low, close, volume] = (['o', 'h', 'l', 'c', 'v'] as const).map(field =>
    days.map(day => day[field]),
  );
  const date = days.map(({ time }) => inNewYork(time, opening) / 1000);
  return JSON.stringify({ ticker, timeframe: 'd', date, open, high, low, close, volume });
}

/** The minutes of the last day of the market, as the service's charts get them. */
export function minuteCandles(ticker: string, now: number): string {
  const company = companyOf(ticker);
  let date = newYorkDate(now);
  while (!isOpen(date) || inNewYork(date, opening) > now) date -= calendarDay;
  const start = inNewYork(date, opening);
  const count = Math.min(390, Math.ceil((now - start) / minute));
  const starts = Array.from({ length: company ? count : 0 }, (_, index) => start + index * minute);
  const priceAt = (time: number) => Number(dayOf(company!, Math.min(time, now)).price.toFixed(2));
  const open = starts.map(priceAt);
  const close = starts.map(time => priceAt(time + minute - 1));
  return JSON.stringify({
    ticker,
    timeframe: 'i1',
    date: starts.map(time => time / 1000),
    open,
    high: open.map((price, index) => Math.max(price, close[index])),
    low: open.map((price, index) => Math.min(price, close[index])),
    close,
    volume: open.map(price => Math.round(4e6 / price)),
  });
}
