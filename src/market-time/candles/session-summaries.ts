import type { SessionClockReading } from '../time/clock';
import { sessionClock } from '../time/clock';
import { sessionHistoryLimit } from '../time/frames';
import { inside, sessions } from '../time/named-sessions';
import type { Bar, NamedSession } from '../types';
import { foldPrices, mergeBars } from './bars';

const archiveMinutes = 5;

/** The bars of one named session on one New York date, folded into one. */
export interface SessionSummary extends Bar {
  /** New York date, written YYYY-MM-DD. */
  date: string;
  /** Minute of the New York day of the first bar. */
  firstMinute: number;
  /** Start of the last bar. */
  lastTime: number;
  /** Number of bars folded in. */
  minutes: number;
}

/** The last summary of each named session, in the order of `sessions`. */
export type SessionSummaries = (SessionSummary | undefined)[];

/** A row of the session table. */
export interface SessionSnapshotRow extends NamedSession {
  summary?: SessionSummary;
  /** The session is under way. */
  active: boolean;
  /** The summary lacks some of the session's minutes. */
  partial: boolean;
}

/** Adds one-minute bars to the session minutes of a series: a new list of the newest ones. */
export function mergeSessionMinutes(previous: readonly Bar[], incoming: readonly Bar[]): Bar[] {
  return mergeBars(previous, incoming, sessionHistoryLimit);
}

/** Folds a bar into a summary, which is changed in place; the first bar of a date opens a new one. */
function foldSessionMinute(
  summary: SessionSummary | undefined,
  bar: Bar,
  { date, minute }: SessionClockReading,
): SessionSummary {
  if (summary?.date !== date) return { ...bar, date, firstMinute: minute, lastTime: bar.time, minutes: 1 };
  summary.lastTime = bar.time;
  summary.minutes++;
  foldPrices(summary, bar);
  summary.v = (summary.v ?? NaN) + (bar.v ?? NaN);
  return summary;
}

function foldIntoSessions(summaries: SessionSummaries, bar: Bar): void {
  const clock = sessionClock(bar.time);
  sessions.forEach((session, index) => {
    if (inside(session, clock.minute)) summaries[index] = foldSessionMinute(summaries[index], bar, clock);
  });
}

/** Puts a closed minute into the summaries of the sessions that hold it. Records that were read before stay the same. */
export function addSessionSummary(summaries: SessionSummaries, bar: Bar): void {
  summaries.forEach((summary, index) => {
    summaries[index] = summary && { ...summary };
  });
  foldIntoSessions(summaries, bar);
}

/** The summaries of one-minute bars in rising time. */
export function summarizeSessions(minutes: readonly Bar[]): SessionSummaries {
  const summaries: SessionSummaries = sessions.map(() => undefined);
  for (const bar of minutes) foldIntoSessions(summaries, bar);
  return summaries;
}

/** The session table at `now`, the forming minute included; the summaries stay as they are. */
export function sessionSnapshot(
  summaries: SessionSummaries,
  current: Bar | undefined,
  now: number,
): SessionSnapshotRow[] {
  const clock = sessionClock(now);
  const forming = current && sessionClock(current.time);
  return sessions.map((session, index) => {
    let summary = summaries[index];
    if (forming && inside(session, forming.minute) && !(summary && current.time <= summary.lastTime))
      summary = foldSessionMinute(summary && { ...summary }, current, forming);
    const active = inside(session, clock.minute);
    if (active && summary?.date !== clock.date) summary = undefined;
    const expected = active ? clock.minute - session.start + 1 : session.end - session.start;
    return { ...session, summary, active, partial: summary !== undefined && summary.minutes < expected };
  });
}

/** The complete past sessions, one list for each named session, from the five-minute bars closed by `cutoff`. */
export function sessionArchive(bars: readonly Bar[], cutoff: number): SessionSummary[][] {
  const archive: SessionSummary[][] = sessions.map(() => []);
  for (const bar of bars) {
    if (bar.time + archiveMinutes * 60_000 > cutoff) continue;
    const clock = sessionClock(bar.time);
    sessions.forEach((session, index) => {
      if (!inside(session, clock.minute) || (clock.minute - session.start) % archiveMinutes) return;
      const past = archive[index];
      const summary = foldSessionMinute(past.at(-1), bar, clock);
      if (summary.minutes === 1) past.push(summary);
    });
  }
  return archive.map((past, index) => {
    const { start, end } = sessions[index];
    return past.filter(
      summary => summary.firstMinute === start && summary.minutes === (end - start) / archiveMinutes,
    );
  });
}
