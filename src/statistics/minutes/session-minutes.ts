import { orderOfHour, volatilityDateLookup } from '../../market-time/minute-file/globex-hours';
import type { MinuteVisitor } from '../../market-time/minute-file/read';

/** Minutes from the Globex open at 18:00 New York to the close at 17:00. */
export const sessionLength = 1380;

/**
 * Takes the minutes of the statistics: their trading date, the minute since the Globex open, the prices and the
 * milliseconds since the open.
 */
export type SessionMinuteVisitor = (
  date: string,
  minute: number,
  open: number,
  high: number,
  low: number,
  close: number,
  time: number,
  volume?: number,
) => void;

const minuteLength = 60_000;

/** Places the candles of a file in their trading days; those of closed hours are dropped. */
export function localMinuteReader(visit: SessionMinuteVisitor): MinuteVisitor {
  const tradingDate = volatilityDateLookup();
  return (date, hour, elapsed, open, high, low, close, volume) => {
    const trading = tradingDate(date, hour);
    if (trading === null) return;
    const offset = orderOfHour(hour) * 60;
    const minute = offset + Math.floor(elapsed / minuteLength);
    visit(trading, minute, open, high, low, close, offset * minuteLength + elapsed, volume);
  };
}

/** The start of the slot of so many minutes that holds a minute, both counted from the Globex open. */
export function intradaySlot(minute: number, width: number): number {
  const size = Math.round(width * 60);
  return (Math.floor(Math.round(minute * 60) / size) * size) / 60;
}

/** The New York clock time of a minute since the Globex open. */
export function minuteLabel(minute: number, includeSeconds = false): string {
  const time = Math.round(minute * 60);
  const parts = [(18 + Math.floor(time / 3600)) % 24, Math.floor(time / 60) % 60, time % 60];
  return parts
    .slice(0, includeSeconds ? 3 : 2)
    .map(part => String(part).padStart(2, '0'))
    .join(':');
}
