import {
  calendarDay,
  globexBounds,
  globexStartAfterClose,
  inNewYork,
  newYorkDate,
} from '../../market-time/time/clock';
import {
  hoursKey,
  ibkrEquityBounds,
  type TradingHours,
  tradingIntervals,
} from '../../market-time/time/equity-bounds';
import type { Span } from '../../market-time/types';

/** When an instrument traded. */
export interface TradingTimes {
  /** The session that holds a time. */
  sessionAt(time: number): Span | undefined;
  /** The opening that follows the end of a session. */
  openingAfter(end: number): number | undefined;
}

const day = { key: '1d' };
const [regularOpen, regularClose] = [9 * 60 + 30, 16 * 60];
const searchedDays = 8;

/** The next regular opening of a stock from a time on, looked for within a week. */
export function nextHistoricalEquityOpen(time: number, regularHours?: TradingHours): number | undefined {
  const today = newYorkDate(time);
  for (let days = 0; days < searchedDays; days++) {
    const date = today + days * calendarDay;
    const listed = regularHours?.[hoursKey(date)] ?? [[regularOpen, regularClose]];
    if (!Array.isArray(listed)) continue;
    const opening = tradingIntervals(listed, regularOpen, regularClose)
      .map(([start]) => inNewYork(date, start))
      .find(start => start >= time && ibkrEquityBounds(day, start, regularHours)?.start === start);
    if (opening !== undefined) return opening;
  }
  return undefined;
}

/** The trading times of the futures. */
export const globexTimes: TradingTimes = {
  sessionAt(time) {
    const session = globexBounds(time);
    return time < session.end ? session : undefined;
  },
  openingAfter: globexStartAfterClose,
};

/** The regular trading times of a stock. */
export const equityTimes = (regularHours: TradingHours | undefined): TradingTimes => ({
  sessionAt: time => ibkrEquityBounds(day, time, regularHours),
  openingAfter: end => nextHistoricalEquityOpen(end, regularHours),
});
