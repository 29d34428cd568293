import { calendarDay, dateText, hour, minute } from '../../market-time/time/clock';
import { minuteLabel } from '../minutes/session-minutes';

/** How well the time of an extreme is known, in the words that the trader reads. */
export type Precision = 'Seconde' | 'Minute' | 'Horodatage OHLC';

/** The high or the low of a session. */
export interface ExtremeMark {
  /** Trading date of its session. */
  date: string;
  price: number;
  /** Milliseconds since the session's opening at 18:00 New York. */
  elapsed: number;
  /** Of the candle that holds it. */
  volume?: number;
  precision: Precision;
}

/** All that is kept of a Globex session. */
export interface SessionExtremes {
  date: string;
  open: number;
  close: number;
  /** Elapsed times of the candles that gave the open and the close. */
  first: number;
  last: number;
  high: ExtremeMark;
  low: ExtremeMark;
}

/** A candle placed in its session; its extremes stand at its start unless their own times are given. */
export interface SessionCandle {
  open: number;
  high: number;
  low: number;
  close: number;
  volume?: number;
  elapsed: number;
  highElapsed?: number;
  lowElapsed?: number;
  highPrecision: Precision;
  lowPrecision?: Precision;
}

/** Gathers candles, in any order, into their sessions. The first time of an extreme price wins. */
export function createHlSessions() {
  const sessions = new Map<string, SessionExtremes>();
  return {
    add(date: string, candle: SessionCandle): void {
      const { open, high, low, close, volume, elapsed, highPrecision } = candle;
      const { highElapsed = elapsed, lowElapsed = elapsed, lowPrecision = highPrecision } = candle;
      if (!Number.isFinite(open + high + low + close + highElapsed + lowElapsed)) return;
      if (!(open > 0 && high >= low && elapsed >= 0 && elapsed < 23 * hour)) return;

      const top = { date, price: high, elapsed: highElapsed, volume, precision: highPrecision };
      const bottom = { date, price: low, elapsed: lowElapsed, volume, precision: lowPrecision };
      const session = sessions.get(date);
      if (!session) {
        sessions.set(date, { date, open, close, first: elapsed, last: elapsed, high: top, low: bottom });
        return;
      }
      if (elapsed < session.first) {
        session.open = open;
        session.first = elapsed;
      }
      if (elapsed >= session.last) {
        session.close = close;
        session.last = elapsed;
      }
      if (byHighest(top, session.high) < 0) session.high = top;
      if (byLowest(bottom, session.low) < 0) session.low = bottom;
    },
    /** The sessions so far, oldest first. */
    list: (): SessionExtremes[] => [...sessions.values()].sort(byDate),
  };
}

/** Orders by rising trading date. */
const byDate = (a: { date: string }, b: { date: string }): number =>
  a.date === b.date ? 0 : a.date < b.date ? -1 : 1;

const byTime = (a: ExtremeMark, b: ExtremeMark) => byDate(a, b) || a.elapsed - b.elapsed;

/** Orders highs: the highest first, and of equal ones the earliest. */
export const byHighest = (a: ExtremeMark, b: ExtremeMark): number => b.price - a.price || byTime(a, b);

/** Orders lows: the lowest first, and of equal ones the earliest. */
export const byLowest = (a: ExtremeMark, b: ExtremeMark): number => a.price - b.price || byTime(a, b);

/** The minute of the New York day, 0 to 1439, in which an extreme stands. */
export const clockMinute = ({ elapsed }: ExtremeMark): number => (1080 + Math.floor(elapsed / minute)) % 1440;

/** The New York calendar date and clock of an extreme: before midnight that is the eve of its trading date. */
export function hlTimeStamp({ date, elapsed }: ExtremeMark): [date: string, time: string] {
  const day = elapsed < 6 * hour ? dateText(Date.parse(date) - calendarDay) : date;
  return [day, minuteLabel(Math.floor(elapsed / 1000) / 60, true)];
}

/** A history completed by a file, whose sessions take the place of those with the same date. */
export function mergeSessions(
  baseline: readonly SessionExtremes[],
  file: readonly SessionExtremes[],
): SessionExtremes[] {
  const dates = new Set(file.map(({ date }) => date));
  return [...baseline.filter(({ date }) => !dates.has(date)), ...file].sort(byDate);
}
