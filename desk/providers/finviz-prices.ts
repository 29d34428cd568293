import { dateText, inNewYork } from '../../src/market-time/time/clock';
import { stockDays } from '../market/stock-days';
import type { TapeBar } from '../market/tape';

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

/** Bars as the service's charts get them. */
export function candles(ticker: string, timeframe: string, bars: readonly TapeBar[], marks = {}): string {
  const [open, high, low, close, volume] = (['o', 'h', 'l', 'c', 'v'] as const).map(field =>
    bars.map(bar => bar[field]),
  );
  const date = bars.map(({ time }) => time / 1000);
  return JSON.stringify({ ticker, timeframe, date, open, high, low, close, volume, ...marks });
}

/** Days, each given at its date, as the service's charts get them. */
export function dailyCandles(ticker: string, days: readonly TapeBar[]): string {
  return candles(
    ticker,
    'd',
    days.map(day => ({ ...day, time: inNewYork(day.time, opening) })),
  );
}
