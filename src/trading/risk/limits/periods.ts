import { calendarCandleBounds, globexBounds, globexStartAfterClose } from '../../../market-time/time/clock';

/** The lengths of a pause that the trader can choose. */
export const pauseMinutes: readonly number[] = [5, 10, 15, 30, 60, 120, 240];

/** The end of a pause of so many minutes, or of one to the next close of a trading day. */
export function riskPauseExpiry(minutes: number | 'session', now: number): number | undefined {
  if (minutes !== 'session') return pauseMinutes.includes(minutes) ? now + minutes * 60_000 : undefined;
  const { end } = globexBounds(now);
  return end > now ? end : globexBounds(globexStartAfterClose(end)).end;
}

/** The Sunday 18:00 New York at which the trading week of a time began. */
export const riskWeekStart = (time: number): number => calendarCandleBounds('1w', time).start;
