import { calendarDay, dateText, globexSession, minute } from '../../src/market-time/time/clock';
import { companies, dayOf } from '../providers/finviz-companies';
import type { RelayInstrument } from './instruments';

/** The quotes of the Nasdaq-100 as the relay gets them from the broker; `mode` 1 is live. */
export function nasdaqQuotes(time: number) {
  const quote = (price: number, before: number) => ({
    time,
    price: Number(price.toFixed(2)),
    change: Number((price - before).toFixed(2)),
    percent: Number(((100 * (price - before)) / before).toFixed(3)),
    mode: 1,
  });
  return Object.fromEntries(
    companies.map(company => {
      const { price, previousClose } = dayOf(company, time);
      return [company.symbol, quote(price, previousClose)];
    }),
  );
}

/** These quotes, with the last minutes and days of the stocks for which they are asked. */
export function nasdaqQuotesWithHistory(
  now: number,
  query: URLSearchParams,
  find: (symbol: string) => RelayInstrument | undefined,
) {
  const quotes: Record<string, object> = nasdaqQuotes(now);
  const minuteHistory: Record<string, object[]> = {};
  for (const symbol of query.get('minuteSymbols')?.split(',') ?? []) {
    const stock = find(symbol);
    if (!stock) continue;
    minuteHistory[symbol] = stock.bars({ ms: minute }, now - calendarDay, now, 1440);
    const dailyBars = stock
      .bars({ days: 1 }, now - 150 * calendarDay, now, 100)
      .map(({ time, ...day }) => ({ date: dateText(globexSession(time).date), ...day }));
    quotes[symbol] = { ...quotes[symbol], dailyBars };
  }
  return { quotes, minuteHistory };
}
