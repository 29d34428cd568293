import { publicationIdentity } from '../calendar-macro/calendar/event-names';
import { knownTime } from '../calendar-macro/calendar/preferred-events';
import type { TimedEvent } from '../calendar-macro/calendar/types';
import { isPublicationValue, valuesWithUnit } from '../calendar-macro/calendar/values';
import { minute } from '../market-time/time/clock';
import { timeFormat } from '../shell/formats';
import {
  isPublicationLead,
  type PublicationReminder,
} from '../tables-alerts/publications/publication-reminders';

/** A publication that the trader is reminded of, as the chart shows it. */
export interface PublicationCard {
  kind: 'economic-alert';
  /** Changes when the result comes or is revised. */
  key: string;
  /** Id of the reminder. */
  alertId: string;
  title: string;
  currency: string;
  time: number;
  startsAt: number;
  expiresAt: number;
  phase: 'scheduled' | 'waiting' | 'released';
  status: string;
  source: string;
  consensus: string;
  previous: string;
  actual: string;
  /** When it is due and who tells it. */
  meta: string;
  published: boolean;
  event: Partial<TimedEvent> & Pick<TimedEvent, 'title' | 'currency' | 'time'>;
}

type Reminder = Pick<PublicationReminder, 'id' | 'time' | 'lead'>;

const prefix = 'economic:';
const longestCard = 45 * minute;
const waitForResult = 30 * minute;
const resultShown = 15 * minute;

/** The time left until a publication, in minutes and seconds. */
export function publicationCountdown(remaining: number): string {
  const left = Math.max(0, Math.ceil(remaining / 1000));
  const [minutes, seconds] = [Math.floor(left / 60), left % 60];
  if (!minutes) return `${seconds} s`;
  return seconds ? `${minutes} min ${seconds} s` : `${minutes} min`;
}

/** The publication that a reminder names; undefined when its id doesn't fit. */
function subjectOf({ id, time }: Reminder): PublicationCard['event'] | undefined {
  try {
    const [title, currency, due] = JSON.parse(id.slice(prefix.length));
    const fits = typeof title === 'string' && typeof currency === 'string' && due === time;
    return fits ? { title, currency, time } : undefined;
  } catch {
    return undefined;
  }
}

const isPreferred = ({ provider, source }: TimedEvent) =>
  provider === 'FXMacroData' || source.startsWith('FXMacroData');

/** The events at some times that were known at a moment, by publication; those of the first source win. */
function knownEvents(events: readonly TimedEvent[], times: ReadonlySet<number>, now: number) {
  const found = new Map<string, TimedEvent>();
  for (const event of events) {
    if (!times.has(event.time) || event.allDay) continue;
    const { knownAt, fetchedAt } = event;
    if (knownTime({ knownAt }) > now || knownTime({ fetchedAt }) > now) continue;
    const identity = publicationIdentity(event);
    if (isPreferred(event) || !found.has(identity)) found.set(identity, event);
  }
  return found;
}

/** How long a card stays: a quarter of an hour with its result, half an hour without one. */
function expiryOf(time: number, published: boolean, known: number): number {
  if (!published) return time + waitForResult;
  return Math.min(time + longestCard, Math.max(known || time, time) + resultShown);
}

function cardOf({ id, time, lead }: Reminder, event: PublicationCard['event'], now: number): PublicationCard {
  const known = knownTime(event);
  const published = now >= time && !(known > now) && isPublicationValue(event.actual);
  const phase = published ? 'released' : now < time ? 'scheduled' : 'waiting';
  const status = {
    released: 'Résultat publié',
    scheduled: `Publication dans ${publicationCountdown(time - now)}`,
    waiting: 'En attente du résultat',
  }[phase];
  const source = event.source ?? event.provider ?? 'Source en attente';
  const [consensus, previous, actual] = valuesWithUnit(event);
  const result = published ? JSON.stringify([event.actual, event.actualKnownAt ?? '']) : 'pending';
  return {
    kind: 'economic-alert',
    key: `publication:${id}:${result}`,
    alertId: id,
    title: event.title,
    currency: event.currency,
    time,
    startsAt: time - lead * minute,
    expiresAt: expiryOf(time, published, known),
    phase,
    status,
    source,
    consensus,
    previous,
    actual: published ? actual : 'En attente',
    meta: `${timeFormat(time)} NY · ${source}`,
    published,
    event,
  };
}

/** The cards of the economic publications whose reminders are due: what comes next first, then the latest results. */
export function economicChartPublications(
  reminders: readonly Reminder[],
  events: readonly TimedEvent[],
  now = Date.now(),
): PublicationCard[] {
  const due = reminders.filter(
    ({ id, time, lead }) =>
      id.startsWith(prefix) &&
      isPublicationLead(lead) &&
      time - lead * minute <= now &&
      now < time + longestCard,
  );
  if (!due.length) return [];
  const known = knownEvents(events, new Set(due.map(({ time }) => time)), now);
  const cards = due.flatMap(reminder => {
    const subject = subjectOf(reminder);
    if (!subject) return [];
    const event = known.get(publicationIdentity(subject));
    return event?.cancelled ? [] : [cardOf(reminder, event ?? subject, now)];
  });
  const ahead = ({ phase }: PublicationCard) => Number(phase === 'scheduled');
  return cards
    .filter(({ expiresAt }) => expiresAt > now)
    .sort((a, b) => ahead(b) - ahead(a) || (ahead(a) ? a.time - b.time : b.time - a.time));
}
