import { calendarDay, dateText } from '../time/clock';
import { addToBucket, type Bucket } from './bucket';

/**
 * The hours of one Globex trading date: the date, then for each hour with trades, from 18 on, the New York hour with
 * its open, high, low and close.
 */
export type HourlyStatisticsRow = readonly [date: string, ...hours: number[]];

/** The place of a New York hour in the trading day: 18 is the first. */
export function orderOfHour(hour: number): number {
  return (hour + 6) % 24;
}

/** The trading date of a New York date and hour; nothing while Globex is closed. */
function tradingDateOf(date: string, hour: number): string | null {
  const day = Date.parse(date);
  const weekday = new Date(day).getUTCDay();
  if (hour === 17 || weekday === 6) return null;
  if (hour < 17) return weekday === 0 ? null : date;
  return weekday === 5 ? null : dateText(day + calendarDay);
}

/** Gives a reader of the trading date of a New York date and hour, which remembers the dates that it has met. */
export function volatilityDateLookup(): (date: string, hour: number) => string | null {
  const known = new Map<string, (string | null)[]>();
  return (date, hour) => {
    let hours = known.get(date);
    if (!hours) {
      hours = Array.from({ length: 24 }, (_, hour) => tradingDateOf(date, hour));
      known.set(date, hours);
    }
    return hours[hour];
  };
}

/** Whether four prices make a candle. */
export function validOHLC(open: number, high: number, low: number, close: number): boolean {
  return (
    open > 0 &&
    low <= open &&
    low <= close &&
    high >= open &&
    high >= close &&
    Number.isFinite(high) &&
    Number.isFinite(low)
  );
}

/** Gathers minutes, in any order, into the hours of their trading dates. */
export function volatilityBuckets() {
  const tradingDate = volatilityDateLookup();
  const dates = new Map<string, Map<number, Bucket>>();
  return {
    /** Takes a candle; `time` only orders it inside its hour. False when its prices make no candle. */
    add(
      date: string,
      hour: number,
      time: number,
      open: number,
      high: number,
      low: number,
      close: number,
    ): boolean {
      if (!validOHLC(open, high, low, close)) return false;
      const trading = tradingDate(date, hour);
      if (trading === null) return true;
      let hours = dates.get(trading);
      if (!hours) dates.set(trading, (hours = new Map()));
      addToBucket(hours, hour, time, open, high, low, close);
      return true;
    },
    /** The hours so far, by rising trading date. */
    rows(): HourlyStatisticsRow[] {
      return [...dates.keys()].sort().map(date => {
        const hours = [...dates.get(date)!].sort(([a], [b]) => orderOfHour(a) - orderOfHour(b));
        return [
          date,
          ...hours.flatMap(([hour, { open, high, low, close }]) => [hour, open, high, low, close]),
        ];
      });
    },
  };
}
