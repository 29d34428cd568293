import { dateText, globexSession } from '../../market-time/time/clock';
import { sessions } from '../../market-time/time/named-sessions';
import { nyInputTime } from '../../market-time/time/wall-time';
import type { NamedSession } from '../../market-time/types';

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
