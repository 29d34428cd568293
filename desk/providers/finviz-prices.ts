import { nyCashClose } from '../../src/market-time/time/cash-calendar';
import { dateText, inNewYork, minute } from '../../src/market-time/time/clock';
import { stockDays } from '../market/stock-days';
import type { TapeBar } from '../market/tape';
import { stockOf } from './finviz-companies';

const opening = 9 * 60 + 30;

/** A date as the exports write it, such as "7/31/2025". */
export function exportDate(date: number): string {
  const [year, month, day] = dateText(date).split('-').map(Number);
  return `${month}/${day}/${year}`;
}

/** The export of a stock's days, as a CSV text. */
export function dailyExport(ticker: string, now: number): string {
  const rows = stockDays(ticker, now, 1).map(({ time, o, h, l, c, v }) =>
    [exportDate(time), ...[o, h, l, c].map(price => price.toFixed(2)), v].join(','),
  );
  return ['Date,Open,High,Low,Close,Volume', ...rows].join('\r\n');
}

function candles(ticker: string, timeframe: string, bars: readonly TapeBar[]): string {
  const [open, high, low, close, volume] = (['o', 'h', 'l', 'c', 'v'] as const).map(field =>
    bars.map(bar => bar[field]),
  );
  const date = bars.map(({ time }) => time / 1000);
  return JSON.stringify({ ticker, timeframe, date, open, high, low, close, volume });
}

/** Days, each given at its date, as the service's charts get them. */
export function dailyCandles(ticker: string, days: readonly TapeBar[]): string {
  return candles(
    ticker,
    'd',
    days.map(day => ({ ...day, time: inNewYork(day.time, opening) })),
  );
}

/** The minutes of the last day of the market, as the service's charts get them. */
export function minuteCandles(ticker: string, now: number): string {
  const date = stockDays(ticker, now, 0.02).at(-1)?.time;
  if (date === undefined) return candles(ticker, 'i1', []);
  const end = Math.min(now + 1, inNewYork(date, nyCashClose(dateText(date), date)!));
  return candles(ticker, 'i1', stockOf(ticker)!.bars({ ms: minute }, inNewYork(date, opening), end, 390));
}
