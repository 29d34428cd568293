import { nyCashClose } from '../src/market-time/time/cash-calendar';
import { calendarDay, dateText, globexSession, inNewYork, sessionClock } from '../src/market-time/time/clock';
import { newYorkWallTime } from '../src/market-time/time/wall-time';
import { isTrading } from './market/trading-days';
import type { PlayedClock } from './page/clock';

/** The time of the simulated world. */
export interface DeskClock {
  /** The played moment, in ms since the epoch. */
  now(): number;
  /** What a page needs to live in the same moment. */
  played: PlayedClock;
}

const minute = 60_000;
const cashOpen = 9 * 60 + 30;

/** The time of a New York wall clock text such as "2026-03-06T09:25". */
export function newYorkTime(text: string): number {
  const [, date, hours, minutes] = text.match(/^(\d{4}-\d\d-\d\d)T([01]\d|2[0-3]):([0-5]\d)$/) ?? [];
  const time = date && newYorkWallTime(date, +hours * 60 + +minutes);
  if (!time) throw new Error(`"${text}" is no New York date and time like 2026-03-06T09:25.`);
  return time;
}

/** Now while the market trades; else the last day of the stock market at this time of the day, or at its opening. */
export function openMoment(now: number): number {
  const closeOf = (date: number) => nyCashClose(dateText(date), date);
  let { date } = globexSession(now);
  if (isTrading(now) && closeOf(date)) return now;
  while (!closeOf(date)) date -= calendarDay;
  const { minute: clock } = sessionClock(now);
  const regular = clock >= cashOpen && clock < closeOf(date)!;
  return inNewYork(date, regular ? clock : cashOpen + 5) + (now % minute);
}

/** Starts the played time at a New York wall clock text, else at an open moment, `speed` times as fast as ours. */
export function createClock({ at, speed = 1 }: { at?: string; speed?: number } = {}): DeskClock {
  if (!(speed > 0 && Number.isFinite(speed))) throw new Error('The speed must be a number above 0.');
  const since = Date.now();
  const played = { at: at ? newYorkTime(at) : openMoment(since), since, speed };
  return { played, now: () => Math.floor(played.at + (Date.now() - since) * speed) };
}

/** The played moment in words, for the console. */
export function describeMoment({ played, now }: DeskClock): string {
  const moment = new Date(now()).toLocaleString('en-US', {
    timeZone: 'America/New_York',
    weekday: 'long',
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  return `${moment} in New York${played.speed === 1 ? '' : `, ${played.speed} times as fast`}`;
}
