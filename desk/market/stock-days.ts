import { calendarDay, globexSession } from '../../src/market-time/time/clock';
import { stockOf } from '../providers/finviz-companies';
import type { TapeBar } from './tape';

/** The days of a stock over some years, each at its date; none for an unknown symbol. */
export function stockDays(symbol: string, now: number, years = 2): TapeBar[] {
  const days = stockOf(symbol)?.bars({ days: 1 }, now - years * 372 * calendarDay, now + 1, Infinity) ?? [];
  return days.map(bar => ({ ...bar, time: globexSession(bar.time).date }));
}
