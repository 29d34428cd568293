import { calendarDay, inNewYork, minute, sessionClock } from '../../market-time/time/clock';

const longestLead = 1440;
/** How long after its time a publication still counts as imminent. */
const imminence = minute;

/** A reminder before a publication, as it is stored. */
export interface PublicationReminder {
  /** "economic:" or "earnings:" and the publication. */
  id: string;
  title: string;
  /** When the publication is due. */
  time: number;
  /** Minutes before `time` at which the notice is given. */
  lead: number;
  /** Minutes before `time` from which the countdown shows; always without one, or with 0. */
  countdown?: number;
  /** The notice has been given, or came too late. */
  fired: boolean;
}

/** What the reminders read of an economic publication. */
export interface EconomicPublication {
  title: string;
  currency: string;
  time?: number;
  allDay?: boolean;
  impact?: string;
}

/** What the reminders read of a company's earnings release. */
export interface EarningsPublication {
  symbol: string;
  name: string;
  /** New York date: 2025-03-14. */
  date: string;
  time: number;
  /** When in the day it is expected, in words. */
  slot?: string;
  /** Only the date is known. */
  dateOnly?: boolean;
  /** The result, once it is out. */
  actual?: number | null;
}

/** A publication that a reminder can be set for. */
export interface ReminderSubject {
  id: string;
  title: string;
  /** Missing while only the date is known: the trader then tells the time. */
  time?: number;
  date?: string;
  slot?: string;
}

/** The notice times offered, in minutes. */
export const publicationLeads = [0.5, 1, 2, 3, 4, 5, 10, 15];
/** The notice time offered first. */
export const defaultPublicationLead = 5;

/** A notice time in words: "30 secondes", "5 minutes". */
export function publicationLeadLabel(lead: number): string {
  return lead < 1 ? `${lead * 60} secondes` : `${lead} minute${lead > 1 ? 's' : ''}`;
}

/** Whether a notice or a countdown may begin so many minutes ahead: up to a day, in whole seconds. */
export function isPublicationLead(lead: unknown): lead is number {
  return typeof lead === 'number' && lead >= 0 && lead <= longestLead && Number.isInteger(lead * 60);
}

/** The reminder subject of an economic publication; undefined for one that has no time to be reminded of. */
export function economicSubject(event: EconomicPublication): ReminderSubject | undefined {
  const { title, currency, time, allDay, impact } = event;
  if (allDay || impact === 'Non-Economic' || !Number.isFinite(time)) return undefined;
  return {
    id: `economic:${JSON.stringify([title, currency, time])}`,
    title: `${currency} · ${title}`,
    time,
  };
}

/** The reminder subject of an earnings release; undefined once its result is out. */
export function earningsSubject(event: EarningsPublication): ReminderSubject | undefined {
  const { symbol, name, date, time, slot, dateOnly, actual } = event;
  if (Number.isFinite(actual)) return undefined;
  const subject = { id: `earnings:${symbol}/${date}`, title: `${symbol} · ${name}` };
  return dateOnly ? { ...subject, date, slot } : { ...subject, time };
}

/** Whether a publication is past: at its time, or at the end of its New York day while only the date is known. */
export function hasEnded({ time, date }: ReminderSubject, now: number): boolean {
  return time === undefined ? date! < sessionClock(now).date : time <= now;
}

/** When a publication is due; `clock` is the New York time ("08:30") that the trader gives where only the date is known. */
export function scheduledTime({ time, date }: ReminderSubject, clock: string): number | undefined {
  if (time !== undefined) return time;
  const [, hours, minutes] = clock.match(/^(\d\d):(\d\d)/) ?? [];
  const day = Date.parse(`${date}T00:00:00Z`);
  return hours && day % calendarDay === 0 ? inNewYork(day, +hours * 60 + +minutes) : undefined;
}

/** The stored reminders that make sense, by time. */
export function readReminders(stored: unknown): PublicationReminder[] {
  if (!Array.isArray(stored)) return [];
  return stored
    .filter(
      (item): item is PublicationReminder =>
        typeof item?.title === 'string' &&
        typeof item.id === 'string' &&
        Number.isFinite(item.time) &&
        isPublicationLead(item.lead),
    )
    .sort((a, b) => a.time - b.time);
}

/** The reminders with this one added or changed. Another time or notice lets it give its notice again. */
export function withReminder(
  reminders: PublicationReminder[],
  reminder: Omit<PublicationReminder, 'fired'>,
): PublicationReminder[] {
  const known = reminders.find(({ id }) => id === reminder.id);
  const fired = Boolean(known?.fired) && known?.time === reminder.time && known.lead === reminder.lead;
  const others = reminders.filter(other => other !== known);
  return [...others, { ...known, ...reminder, fired }].sort((a, b) => a.time - b.time);
}

/** The reminders without this one. */
export function withoutReminder(reminders: PublicationReminder[], id: string): PublicationReminder[] {
  return reminders.some(reminder => reminder.id === id)
    ? reminders.filter(reminder => reminder.id !== id)
    : reminders;
}

const noticeTime = ({ time, lead }: PublicationReminder) => time - lead * minute;
const isImminent = (reminder: PublicationReminder, now: number) =>
  now >= noticeTime(reminder) && now < reminder.time + imminence;

/** The reminders with all marked as fired whose notice time has come. */
export function withFired(reminders: PublicationReminder[], now: number): PublicationReminder[] {
  if (!reminders.some(reminder => !reminder.fired && now >= noticeTime(reminder))) return reminders;
  return reminders.map(reminder =>
    !reminder.fired && now >= noticeTime(reminder) ? { ...reminder, fired: true } : reminder,
  );
}

/** The reminders that warn at this moment. */
export function activeReminders(
  reminders: readonly PublicationReminder[],
  now: number,
): PublicationReminder[] {
  return reminders.filter(reminder => reminder.fired && isImminent(reminder, now));
}

/** The next publication whose countdown has begun. */
export function countdownReminder(
  reminders: readonly PublicationReminder[],
  now: number,
): PublicationReminder | undefined {
  return reminders.find(
    ({ time, countdown }) => time >= now && (!countdown || time - now <= countdown * minute),
  );
}

/** The text of a row's timer; `duration` writes a time left. */
export function reminderTimerText(
  { time, countdown = 0 }: PublicationReminder,
  now: number,
  duration: (ms: number) => string,
): string {
  const left = time - now;
  if (left <= 0) return 'Publication prévue passée · voir le résultat ci-dessus';
  const untilCountdown = left - countdown * minute;
  if (countdown > 0 && untilCountdown > 0) return `Décompte dans ${duration(untilCountdown)}`;
  return `Publication dans ${duration(left)}`;
}

/**
 * Remembers which notices this window has given. Every window gives its own, like any alert; one that opens later
 * gives none that another has given.
 */
export function createNoticeBook() {
  const given = new Map<string, string>();
  const signature = ({ time, lead }: PublicationReminder) => `${time}/${lead}`;
  return {
    /** Takes the notices that were given before this window opened. */
    skipFired(reminders: readonly PublicationReminder[]): void {
      for (const reminder of reminders) if (reminder.fired) given.set(reminder.id, signature(reminder));
    },
    /** The reminders whose notice is to be given now; a publication that is past needs none. */
    due(reminders: readonly PublicationReminder[], now: number): PublicationReminder[] {
      const known = new Set(reminders.map(({ id }) => id));
      for (const id of given.keys()) if (!known.has(id)) given.delete(id);
      return reminders.filter(reminder => {
        const { id } = reminder;
        const signed = signature(reminder);
        if (given.get(id) === signed) return false;
        given.delete(id);
        if (now < noticeTime(reminder)) return false;
        given.set(id, signed);
        return isImminent(reminder, now);
      });
    },
  };
}
