import { calendarDate } from '../../market-time/time/wall-time';
import { newYorkDay } from './dates';
import { announcementName, eventCategory, impactLabels, isSpeech, publicationIdentity } from './event-names';
import { zonedTime } from './rows';
import type { CalendarEvent, Impact, TimedEvent } from './types';
import { isPublicationValue } from './values';

/** Several publications for which the official calendar has one heading. */
const officialHeadings: Record<string, RegExp> = {
  'employment situation': /non.?farm|unemployment rate|hourly earnings/,
  'consumer price index': /\b(cpi|consumer price index)\b/,
  'producer price index': /\b(ppi|producer price index)\b/,
};

const isText = (value: unknown): value is string => typeof value === 'string';

/** The event of a source row without its time; undefined for a row without title or currency. */
function readEvent(row: unknown): CalendarEvent | undefined {
  if (!row || typeof row !== 'object') return undefined;
  const given = row as Partial<CalendarEvent>;
  const { title, currency = given.country, impact } = given;
  if (!isText(title) || !title.trim() || !isText(currency)) return undefined;
  const known = isText(impact) && Object.hasOwn(impactLabels, impact) ? (impact as Impact) : 'Unknown';
  return {
    ...given,
    title: title.trim(),
    currency,
    impact: known,
    kind: isSpeech(title) ? 'Speech' : known,
    source: given.source ?? 'FXMacroData',
    provider: given.provider ?? 'FXMacroData',
    category: eventCategory(given),
  };
}

/** When the value of an event became known; NaN when the source doesn't tell. */
export function knownTime({
  actualKnownAt,
  knownAt,
  fetchedAt,
}: Pick<CalendarEvent, 'actualKnownAt' | 'knownAt' | 'fetchedAt'>): number {
  const known = actualKnownAt ?? knownAt ?? fetchedAt;
  return isText(known) ? Date.parse(known) : (known ?? Number.NaN);
}

const providerOf = ({ provider, source }: CalendarEvent) => provider ?? source;

/** The event that is replaced and all that stood behind either, each once and none with others behind it. */
function alternatives(event: CalendarEvent, replaced: CalendarEvent): CalendarEvent[] {
  const found = new Map<string, CalendarEvent>();
  for (const { alternateSources, ...other } of [
    replaced,
    ...(replaced.alternateSources ?? []),
    ...(event.alternateSources ?? []),
  ])
    found.set(JSON.stringify([providerOf(other), other.time, other.title]), other);
  return [...found.values()];
}

/** The event of a lower source that tells the result first, under the name and in the class of the higher one. */
function standIn(event: TimedEvent, lower: TimedEvent): TimedEvent {
  const { title, impact, kind, category } = event;
  return { ...lower, title, impact, kind, category, alternateSources: alternatives(lower, event) };
}

/**
 * Lays the events of a higher source over those of lower ones: a publication that both know is taken whole from the
 * higher one, once that has its result or while none has. Events of which only the date is known come apart.
 */
export function mergePreferredCalendarEvents(
  fallback: readonly TimedEvent[],
  preferred: unknown,
  now: number,
): { events: TimedEvent[]; dateOnly: CalendarEvent[] } {
  const events = new Map(fallback.map(event => [publicationIdentity(event), event]));
  const dateOnly = new Map<string, CalendarEvent>();
  const place = ({ time, currency }: CalendarEvent) => `${time} ${currency}`;
  const official = new Map<string, TimedEvent[]>();
  for (const event of fallback)
    if (event.source === 'BLS') official.set(place(event), [...(official.get(place(event)) ?? []), event]);
  const today = newYorkDay(now);

  for (const row of Array.isArray(preferred) ? preferred : []) {
    const event = readEvent(row);
    if (!event) continue;
    const time = Number.isFinite(event.time) ? event.time! : zonedTime(event.date);
    const untold = event.cancelled || knownTime(event) > now;
    if (!Number.isFinite(time)) {
      if (event.allDay !== true || !isText(event.date) || calendarDate(event.date) === undefined) continue;
      delete event.time;
      if (untold || event.date > today) delete event.actual;
      dateOnly.set(JSON.stringify([event.date, event.currency, announcementName(event.title)]), event);
      continue;
    }
    const timed: TimedEvent = { ...event, time };
    if (untold || time > now) delete timed.actual;

    const name = announcementName(timed.title);
    for (const heading of official.get(place(timed)) ?? []) {
      const identity = publicationIdentity(heading);
      if (officialHeadings[announcementName(heading.title)]?.test(name) && events.get(identity) === heading)
        events.delete(identity);
    }
    const identity = publicationIdentity(timed);
    const replaced = events.get(identity);
    const isOther = replaced && providerOf(replaced) !== providerOf(timed);
    if (isOther) timed.alternateSources = alternatives(timed, replaced);
    const isLate = !timed.cancelled && time <= now && !isPublicationValue(timed.actual);
    events.set(
      identity,
      isOther && isLate && isPublicationValue(replaced.actual) ? standIn(timed, replaced) : timed,
    );
  }
  return {
    events: [...events.values()].sort((a, b) => a.time - b.time),
    dateOnly: [...dateOnly.values()].sort((a, b) => (a.date! < b.date! ? -1 : Number(a.date! > b.date!))),
  };
}
