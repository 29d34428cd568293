import { firstBarFrom } from '../../market-time/candles/bars';
import { globexBounds } from '../../market-time/time/clock';
import { newYorkDay } from './dates';
import type { CalendarEvent, TimedEvent } from './types';

/** The New York date of an event. */
export function eventDay({ time, date }: Pick<CalendarEvent, 'time' | 'date'>): string {
  return Number.isFinite(time) ? newYorkDay(time!) : (date ?? '');
}

/** Events as a list shows them: latest day first, and on a day those with a time before the others. */
export function calendarEventsNewestFirst<Event extends CalendarEvent>(events: readonly Event[]): Event[] {
  const entries = events.map(event => ({
    event,
    day: eventDay(event),
    time: Number.isFinite(event.time) && !event.allDay ? event.time! : -Infinity,
  }));
  entries.sort((a, b) =>
    a.day === b.day ? Number(b.time > a.time) - Number(b.time < a.time) : a.day < b.day ? 1 : -1,
  );
  return entries.map(({ event }) => event);
}

/** The events of a list by time that lie in [start, end). */
export function eventsWithin(events: readonly TimedEvent[], start: number, end: number): TimedEvent[] {
  return events.slice(firstBarFrom(events, start), firstBarFrom(events, end));
}

/** The events of the futures trading day in which a bar starts. */
export function sessionCalendarEvents(
  events: readonly TimedEvent[],
  bar: { time: number } | undefined,
): TimedEvent[] {
  if (!bar) return [];
  const { start, end } = globexBounds(bar.time);
  return eventsWithin(events, start, end);
}
