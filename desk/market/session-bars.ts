import { minute } from '../../src/market-time/time/clock';
import { ibkrEquityBounds, ibkrEquityExtendedBounds } from '../../src/market-time/time/equity-bounds';
import type { Stock } from './stocks';
import type { TapeBar } from './tape';

/** Which candles of a stock are wanted. */
export interface SessionBarRequest {
  minutes: number;
  extended: boolean;
  from: number;
  until: number;
}

/** The candles of a stock as its exchange counts them: from the opening of the session, not from the full hour. */
export function sessionBars(stock: Pick<Stock, 'bars'>, request: SessionBarRequest): TapeBar[] {
  const { minutes, extended, from, until } = request;
  const unit = { key: `${minutes}m`, minutes };
  const bars: TapeBar[] = [];
  for (const part of stock.bars({ ms: Math.min(30, minutes) * minute }, from, until, Infinity)) {
    const time = (extended ? ibkrEquityExtendedBounds(unit, part.time) : ibkrEquityBounds(unit, part.time))
      ?.start;
    if (time === undefined || time < from) continue;
    const last = bars.at(-1);
    if (last?.time !== time) bars.push({ ...part, time });
    else
      Object.assign(last, {
        h: Math.max(last.h, part.h),
        l: Math.min(last.l, part.l),
        c: part.c,
        v: last.v + part.v,
      });
  }
  return bars;
}

/** How far back so many candles of a stock lie at most, with weekends and a holiday between them. */
export const sessionReach = (minutes: number, count: number): number =>
  (Math.ceil(((count * minutes) / 390) * 1.4) + 4) * 1440 * minute;
