import { dateText, globexSession } from '../../market-time/time/clock';
import { sessions } from '../../market-time/time/named-sessions';
import { nyInputTime } from '../../market-time/time/wall-time';
import type { NamedSession } from '../../market-time/types';

/** The short French date and time of New York, with seconds. */
export const nyClock = new Intl.DateTimeFormat('fr-CA', {
  timeZone: 'America/New_York',
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
});

/** A New York time as the replay's messages write it: 2026-03-06 09:30:00. */
export const nyText = (time: number, includeSeconds = true): string =>
  nyInputTime(time, includeSeconds).replace('T', ' ');

/** The trading date of a time, written YYYY-MM-DD. */
export const replayTradingDate = (time: number): string => dateText(globexSession(time).date);

const sinceOpen = ({ start }: NamedSession) => (start + 360) % 1440;

/** The named sessions in the order of the trading day, from 18:00 on. */
export const replaySessions: readonly NamedSession[] = [...sessions].sort(
  (a, b) => sinceOpen(a) - sinceOpen(b),
);
