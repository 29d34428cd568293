import type { CalendarEvent, TimedEvent } from '../../calendar-macro/calendar/types';
import { sameJson } from '../../shell/values/same-json';
import { newsBiasWindow } from '../article/times';

/** Where the releases and what was expected of them come from. */
export interface ReleaseSources {
  /** The publications of the calendar; the same list while nothing has changed. */
  events(): readonly TimedEvent[];
  /** The published series between two times, as far as a consensus stood before them. */
  observed(from: number, to: number): readonly Omit<CalendarEvent, 'category'>[];
}

/**
 * Reads the calendar's publications, the latest of them with what the published series expected beside their other
 * sources. The list stays the same object while nothing has changed.
 */
export function createReleaseReader(sources: ReleaseSources): (now: number) => readonly TimedEvent[] {
  let second = Number.NaN;
  let observed: CalendarEvent[] = [];
  let last: { events: readonly TimedEvent[]; observed: unknown; list: readonly TimedEvent[] } | undefined;

  return now => {
    // The chart asks in every frame.
    if (Math.floor(now / 1000) !== second) {
      second = Math.floor(now / 1000);
      const found = sources.observed(now - newsBiasWindow, now).map(row => ({ ...row, category: '' }));
      if (!sameJson(found, observed)) observed = found;
    }
    const events = sources.events();
    if (last?.events === events && last.observed === observed) return last.list;
    const list = observed.length
      ? events.map(event => {
          const same = observed.filter(
            ({ time, currency }) => time === event.time && currency === event.currency,
          );
          return same.length
            ? { ...event, alternateSources: [...(event.alternateSources ?? []), ...same] }
            : event;
        })
      : events;
    last = { events, observed, list };
    return list;
  };
}
