/*
 * Turns calendar events into news items for the results that were already known at `now`. Events
 * outside the window, called off or not yet known are dropped first; the rest are grouped by
 * publication, and the best-ranked source that has a result represents each group. That event is
 * judged beside the other events of its moment and becomes an article. Articles are remembered by
 * event object, so repeated calls return the same ones, and a revised release has to arrive as a
 * new object to be told anew.
 */
import { publicationIdentity } from '../../calendar-macro/calendar/event-names';
import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { isPublicationValue } from '../../calendar-macro/calendar/values';
import { sessionClock } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import { clockTime } from '../article/times';
import type { NewsArticle } from '../types';
import { judgeRelease } from './judged-release';

/** An event of the calendar with what some sources add. */
export interface EconomicEvent extends CalendarEvent {
  withdrawn?: boolean;
  updatedAt?: number | string;
  /** FXMacroData's name for the publication. */
  canonicalKey?: string;
}

/** Which releases are wanted. */
export interface ReleaseWindow {
  now?: number;
  from?: number;
  includeDateOnly?: boolean;
}

/**
 * The order is a rank: FXMacroData (1) beats EODHD (0), and other sources get -1.
 */
const preferred = ['EODHD', 'FXMacroData'];
const importances: Record<string, number> = { High: 90, Medium: 60, Low: 30 };
const articles = new WeakMap<EconomicEvent, NewsArticle>();

/**
 * A source such as 'FXMacroData · BLS' counts as 'FXMacroData' when no provider is given.
 */
const sourceOf = ({ provider, source }: EconomicEvent) =>
  provider || preferred.find(name => source?.startsWith(name)) || source || 'Calendrier économique';
const priorityOf = (event: EconomicEvent) => preferred.indexOf(sourceOf(event));
const isTimed = ({ time, allDay, timePrecision }: EconomicEvent) =>
  Number.isFinite(time) && !allDay && timePrecision !== 'day';
/**
 * Without a time of day the date has to tell one publication from the next, so it goes before the
 * identity.
 */
const keyOf = (event: EconomicEvent) =>
  `${isTimed(event) ? '' : `${event.date}:`}${publicationIdentity(event)}`;
const knownAtOf = ({ knownAt, fetchedAt }: EconomicEvent) => clockTime(knownAt ?? fetchedAt);
/**
 * Some feeds send the word null as text, which must not be told as a figure.
 */
const hasResult = ({ actual }: EconomicEvent) =>
  isPublicationValue(actual) && !/^\s*null\s*$/i.test(String(actual));

/**
 * `tone` stays neutral and the verdict goes into `releaseTone`, because `journalNews` shows it
 * only while the release is recent. The `fxrelease:` id lets this article replace the provider's
 * own headline of the same id.
 */
function articleOf(event: EconomicEvent, others: readonly EconomicEvent[]): NewsArticle {
  const { canonicalKey, currency, title, time } = event;
  const provider = sourceOf(event);
  const { tone, values } = judgeRelease(event, others);
  const precision = (event.timePrecision ?? 'minute') as NewsArticle['timePrecision'];
  return {
    id:
      provider === 'FXMacroData' && canonicalKey
        ? `fxrelease:${canonicalKey}`
        : `economic-release:${provider}:${keyOf(event)}`,
    provider,
    publisherName: event.source || provider,
    source: event.source || provider,
    sourceKind: 'economic-release',
    publicCategory: 'macro',
    economicRelease: true,
    symbols: [],
    licensed: preferred.includes(provider),
    headline: `${currency ? `${currency} · ` : ''}${title} : ${values.actual}`,
    ...(isTimed(event)
      ? { time, timePrecision: precision, timeBasis: 'release' }
      : { articleDate: event.date, timePrecision: 'day' }),
    knownAt: knownAtOf(event) || undefined,
    updatedAt: clockTime(event.updatedAt) || undefined,
    currency,
    link: event.url,
    importance: importances[event.impact] ?? 0,
    release: event,
    releaseValues: values,
    releaseTone: tone,
    tone: 'neutral',
  };
}

/** The releases whose result is known at a time as news items, each publication once and from its best source. */
export function journalEconomicNews(
  economy: readonly EconomicEvent[] = [],
  { now = Date.now(), from = -Infinity, includeDateOnly = true }: ReleaseWindow = {},
): NewsArticle[] {
  if (!Number.isFinite(now)) return [];
  const today = sessionClock(now).date;
  // Dates are compared as strings, and the empty one sorts before them all, so an endless window
  // has no first day.
  const firstDay = Number.isFinite(from) ? sessionClock(from).date : '';
  const isWithin = (event: EconomicEvent) => {
    const { time, date = '' } = event;
    if (isTimed(event)) return time! >= from && time! <= now;
    // The string comparison alone would admit '2026-02-30'; `calendarDate` turns away days that
    // don't exist.
    return includeDateOnly && date >= firstDay && date <= today && calendarDate(date) !== undefined;
  };
  const chosen = new Map<string, EconomicEvent>();
  const byTime = new Map<number, EconomicEvent[]>();
  for (const event of economy) {
    if (!event || !isWithin(event) || !event.title?.trim()) continue;
    if (event.cancelled || event.withdrawn || event.impact === 'Non-Economic') continue;
    if (knownAtOf(event) > now || clockTime(event.updatedAt) > now) continue;
    // Collected before the result is checked, since an event without `actual` may still hold the
    // forecast by which another source's release is judged.
    if (isTimed(event)) byTime.set(event.time!, [...(byTime.get(event.time!) ?? []), event]);
    // A source that is still without the result keeps no other one from telling it.
    if (!hasResult(event) || clockTime(event.actualKnownAt) > now) continue;
    const key = keyOf(event);
    const kept = chosen.get(key);
    // Of two sources with equal rank, the first in the list stays.
    if (!kept || priorityOf(event) > priorityOf(kept)) chosen.set(key, event);
  }
  return [...chosen.values()].map(event => {
    const known = articles.get(event) ?? articleOf(event, byTime.get(event.time!) ?? []);
    articles.set(event, known);
    return known;
  });
}
