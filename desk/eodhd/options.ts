/*
 * Prices made-up option contracts from one daily close. optionContracts takes the last day before
 * today, lays 41 strikes around its close and makes a call and a put for each positive strike on
 * each of four Fridays, a week apart.
 */
import { calendarDay, dateText, newYorkDate } from '../../src/market-time/time/clock';
import { stockDays } from '../market/stock-days';
import type { Company } from '../providers/finviz-companies';
import { Random } from '../random';

const round = (value: number, decimals = 2) => Number(value.toFixed(decimals));

/** The contracts of the next four Fridays at the last close, by expiry and strike. */
export function optionContracts({ symbol, place, level }: Company, now: number) {
  const today = newYorkDate(now);
  const last = stockDays(symbol, now, 0.03).findLast(({ time }) => time < today)!;
  // On a Wednesday, day 3, (12 - 3) % 7 adds 2 days; a Friday adds 0, so contracts that expire
  // today are included.
  const friday = today + ((12 - new Date(today).getUTCDay()) % 7) * calendarDay;
  const step = level > 200 ? 5 : level > 80 ? 2.5 : 1;
  const strikes = Array.from({ length: 41 }, (_, index) => (Math.round(last.c / step) + index - 20) * step);

  function contract(expiry: number, strike: number, type: 'call' | 'put') {
    // Above zero even on the expiry day, since the close is from before today; theta divides by
    // it, and spread would be zero without it.
    const days = (expiry - last.time) / calendarDay;
    const spread = last.c * 0.3 * Math.sqrt(days / 365) * 0.6;
    const side = type === 'call' ? 1 : -1;
    const inMoney = (side * (last.c - strike)) / spread;
    const chance = 1 / (1 + Math.exp(-inMoney));
    // A smooth form of the larger of zero and the amount in the money: at the strike it is spread
    // times ln 2, about 0.69 of spread, and deep in the money it nears the plain difference.
    const price = spread * Math.log1p(Math.exp(inMoney));
    const near = 4 * chance * (1 - chance);
    const random = new Random(66, place, strike * 10 * side, expiry / calendarDay);
    return {
      contract: `${symbol}-${dateText(expiry)}-${strike}-${type}`,
      underlying_symbol: symbol,
      exp_date: dateText(expiry),
      strike,
      type,
      currency: 'USD',
      tradetime: dateText(last.time),
      bid: round(price * 0.98),
      ask: round(price * 1.02 + 0.01),
      last: round(price),
      volume: Math.round(9000 * near * (0.4 + random.next())),
      open_interest: Math.round(20_000 * Math.sqrt(near) * (0.4 + random.next())),
      volatility: 0.3,
      delta: round(side * chance, 4),
      gamma: round(near / 4 / spread, 4),
      theta: round((-0.35 * near * spread) / days, 4),
      vega: round((near * spread) / 43, 4),
      rho: round((side * chance * strike * days) / 36_500, 4),
    };
  }

  return [0, 1, 2, 3].flatMap(week =>
    strikes
      .filter(strike => strike > 0)
      .flatMap(strike =>
        (['call', 'put'] as const).map(type => contract(friday + week * 7 * calendarDay, strike, type)),
      ),
  );
}
