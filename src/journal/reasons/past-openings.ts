import { calendarDay, globexBounds, inNewYork, newYorkDate } from '../../market-time/time/clock';
import {
  hoursKey,
  ibkrEquityBounds,
  type TradingHours,
  tradingIntervals,
} from '../../market-time/time/equity-bounds';
import { globexTradingHours } from '../../market-time/time/globex-rest';
import type { Span } from '../../market-time/types';
import { barSuccession, nextBarStart } from '../bar-succession';

/** When an instrument traded. */
export interface TradingTimes {
  /** The session that holds a time. */
  sessionAt(time: number): Span | undefined;
  /** The hours around a time in which it traded for certain. */
  tradingAt(time: number): Span | undefined;
  /** Whether it rested from the end of one bar to the start of the next. */
  restedBetween(end: number, start: number): boolean;
  /** The opening that follows the last bar of a session, by the end of that bar. */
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
  tradingAt: globexTradingHours,
  restedBetween: (end, start) => barSuccession(end, start) === 'rested',
  openingAfter: end => nextBarStart(end, calendarDay),
};

/** The regular trading times of a stock. */
export function equityTimes(regularHours: TradingHours | undefined): TradingTimes {
  const sessionAt = (time: number) => ibkrEquityBounds(day, time, regularHours);
  const openingAfter = (end: number) =>
    sessionAt(end - 1)?.end === end ? nextHistoricalEquityOpen(end, regularHours) : undefined;
  return {
    sessionAt,
    tradingAt: sessionAt,
    restedBetween: (end, start) => start === openingAfter(end),
    openingAfter,
  };
}
