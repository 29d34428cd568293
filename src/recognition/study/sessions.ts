import { calendarDay, globexBounds, inNewYork, sessionClock } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import { studyWindows } from './table';
import type { DetectorOptions, StudySession } from './types';

/** The study's window that holds a time; the hour from 17:00 has none. */
export function nqStudySession(time: number): StudySession | undefined {
  if (!Number.isFinite(time)) return undefined;
  const { date, minute } = sessionClock(time);
  const found = studyWindows.find(one => one.startMinute <= minute && minute < (one.endMinute || 1440));
  if (!found) return undefined;
  const day = Date.parse(date);
  const end = inNewYork(found.endMinute ? day : day + calendarDay, found.endMinute);
  return { key: found.id, label: found.label, start: inNewYork(day, found.startMinute), end };
}

/** The detectors walk in time order, so the last answer is nearly always the next one. */
function keepSpan<Found extends Span | undefined>(find: (time: number) => Found): (time: number) => Found {
  let last: Found | undefined;
  return time => (last && last.start <= time && time < last.end ? last : (last = find(time)));
}

/** The days and windows of the times of one reading. */
export function studyCalendar(): Pick<DetectorOptions, 'dayAt' | 'sessionAt'> {
  const dayOf = keepSpan(globexBounds);
  return { dayAt: time => dayOf(time).start, sessionAt: keepSpan(nqStudySession) };
}
