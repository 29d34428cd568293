/*
 * Places a time in the journal's New York day. A closed futures market is answered first;
 * otherwise the calendar's entries are turned into slices in minutes, then into spans with real
 * start and end times if they run now. One span becomes the primary and the others its overlays,
 * and the label, text and signature follow from them. An open market with no active slice gets a
 * result of its own, and an invalid time gets none.
 */
import {
  calendarDay,
  globexBounds,
  globexStartAfterClose,
  inNewYork,
  newYorkDate,
  sessionClock,
} from '../../market-time/time/clock';
import { sessionLane, sessions } from '../../market-time/time/named-sessions';
import type { CalendarSlice, JournalSessionContext, JournalSessionSpan } from './types';

/**
 * Counted in minutes, unlike calendarDay, which is added to dates.
 */
const day = 1440;
const basis =
  'Découpage horaire du journal en heure de New York ; ces tranches ne sont pas les séances officielles d’une place boursière. Horaires usuels Globex, sans calendrier des jours fériés.';
/** How the sentence begins that names the current session. */
export const sessionOpening = 'Selon le découpage horaire du journal, nous sommes dans la session ';
const noSlice = 'Aucune tranche de session du journal n’est active.';

/**
 * The keys are the values of closedReason, which picks the entry directly.
 */
const closures = {
  weekend: {
    key: 'weekend-closed',
    label: 'Fermeture de fin de semaine',
    text: `Nous sommes dans la fermeture habituelle Globex de fin de semaine, du vendredi à 17 h 00 au dimanche à 18 h 00, heure de New York. ${noSlice}`,
  },
  'daily-pause': {
    key: 'globex-pause',
    label: 'Pause Globex',
    text: `Nous sommes dans la pause quotidienne Globex, de 17 h 00 à 18 h 00, heure de New York. ${noSlice}`,
  },
} as const;

const unmapped = {
  key: 'unmapped',
  label: 'Aucune tranche configurée',
  text: 'Nous sommes dans la plage habituelle Globex, mais aucune tranche horaire configurée dans le journal n’est active, en heure de New York.',
} as const;

/** Labels of the slices of the usual calendar that lie inside another one. */
const overlayLabels = new Set(sessions.filter((_, index) => sessionLane(index)).map(({ label }) => label));

type Slice = Pick<JournalSessionSpan, 'session' | 'index' | 'key' | 'label' | 'from' | 'to' | 'overlay'> & {
  /** Minutes of the New York day; the end of a slice that crosses midnight lies beyond 1440. */
  first: number;
  /**
   * Always greater than first: 22:00 to 02:00 gives 1320 and 120 + 1440 = 1560.
   */
  last: number;
};

/**
 * A finite number wins over the text. Text that isn't a time gives NaN, which sliceOf then
 * rejects.
 */
function minuteOf(value: number | undefined, text: unknown): number {
  if (Number.isFinite(value)) return value!;
  // The pattern below stops at 23:59, so the end of the day needs its own case.
  if (text === '24:00') return day;
  const [, hour, minute] = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(String(text)) ?? [];
  return Number(hour) * 60 + Number(minute);
}

/**
 * Wraps at midnight, so 1440 reads 00:00 and 1560 would read 02:00.
 */
function clockText(minute: number): string {
  const [hours, minutes] = [Math.floor((minute % day) / 60), minute % 60];
  return `${String(hours).padStart(2, '0')}:${String(minutes).padStart(2, '0')}`;
}

/** The slice that an entry of the calendar means; nothing when it makes no sense. */
function sliceOf(session: CalendarSlice | undefined, index: number): Slice | undefined {
  if (typeof session?.label !== 'string' || !session.label.trim()) return undefined;
  const { label, overlay, lane } = session;
  const first = minuteOf(session.start, session.from);
  const end = minuteOf(session.end, session.to);
  const known = Number.isInteger(first) && Number.isInteger(end) && first !== end;
  // An end may be 1440 but a start may not. Equal bounds are refused rather than taken as a full
  // day, which has to be written 00:00 to 24:00.
  if (!known || first < 0 || first >= day || end < 0 || end > day) return undefined;
  // Three things make an overlay: its own flag, lane 1, or a label that is an overlay in the usual
  // calendar, even when the entry comes from another one.
  return {
    session,
    index,
    key: String(session.key ?? `session:${index}`),
    label,
    from: session.from ?? clockText(first),
    to: session.to ?? clockText(end),
    overlay: overlay === true || lane === 1 || overlayLabels.has(label),
    first,
    last: end < first ? end + day : end,
  };
}

/** The slice as it runs now; nothing when it doesn't. */
function spanAt(
  { first, last, ...slice }: Slice,
  now: number,
  minute: number,
): JournalSessionSpan | undefined {
  const today = newYorkDate(now);
  // True only in the part after midnight of a slice that crosses it. With last at 1560, minute 60
  // is below 120, so the slice began yesterday; a slice within one day has a last of at most 1440
  // and never passes.
  const sinceYesterday = minute < last - day;
  if (!sinceYesterday && (minute < first || minute >= last)) return undefined;
  const date = sinceYesterday ? today - calendarDay : today;
  const start = inNewYork(date, first);
  const scheduledEnd = inNewYork(date, last);
  // Checks again with real times, since minutes of the day and elapsed time can disagree when the
  // clocks change.
  if (now < start || now >= scheduledEnd) return undefined;
  // The end is the time read so far; scheduledEnd holds the planned one.
  return { ...slice, start, end: now, scheduledEnd, asOf: now };
}

const spoken = ({ label, from, to }: JournalSessionSpan) =>
  `${label}, de ${from.replace(':', ' h ')} à ${to.replace(':', ' h ')}`;

/**
 * Where a time stands in the journal's New York day: its time slices, the closure of the futures market, or nothing for
 * a time that isn't one.
 */
export function currentJournalSession(
  now: number,
  { calendar = sessions }: { calendar?: readonly CalendarSlice[] } = {},
): JournalSessionContext | undefined {
  // Refuses NaN, infinities and numbers beyond the range of a Date before any clock is asked.
  if (Number.isNaN(new Date(now).getTime())) return undefined;
  const { date, minute } = sessionClock(now);
  const { start: globexStart, end: globexEnd } = globexBounds(now);
  const common = { asOf: now, globexStart, globexEnd, basis, timeZone: 'America/New_York', date, minute };
  const empty = { ...common, spans: [], overlays: [] };

  if (now >= globexEnd) {
    const scheduledEnd = globexStartAfterClose(globexEnd);
    // The daily pause lasts an hour and the weekend about two days, so one day separates them,
    // even over a clock change.
    const closedReason = scheduledEnd - globexEnd > calendarDay ? 'weekend' : 'daily-pause';
    return {
      ...empty,
      ...closures[closedReason],
      from: '17:00',
      to: '18:00',
      start: globexEnd,
      end: now,
      scheduledEnd,
      isTrading: false,
      closedReason,
      signature: `${closures[closedReason].key}:${globexEnd}:${scheduledEnd}`,
    };
  }

  // Anything but an array counts as an empty calendar. Sorting by start, then by place in the
  // calendar, settles which slice is the last one below.
  const active = (Array.isArray(calendar) ? calendar : [])
    .flatMap((entry, index) => sliceOf(entry, index) ?? [])
    .flatMap(slice => spanAt(slice, now, minute) ?? [])
    .sort((a, b) => a.start - b.start || a.index - b.index);
  // The slice that began last wins among those that aren't overlays. If only overlays run, the
  // last of them takes the role.
  const main = active.findLast(span => !span.overlay) ?? active.at(-1);
  if (!main)
    return {
      ...empty,
      ...unmapped,
      isTrading: true,
      closedReason: 'unmapped',
      signature: `${unmapped.key}:${date}:${globexStart}`,
    };

  // Clears the flag for the case where an overlay had to serve as primary.
  const primary = { ...main, overlay: false };
  // Compares with main, because primary is a copy and would match no span.
  const overlays = active.filter(span => span !== main).map(span => ({ ...span, overlay: true }));
  const spans = [primary, ...overlays];
  const { key, label, from, to, start, end, scheduledEnd, session } = primary;
  const sentences = [
    `${sessionOpening}${spoken(primary)}, heure de New York.`,
    ...overlays.map(overlay => `La plage ${spoken(overlay)}, est également active.`),
  ];
  // The signature holds the bounds of the spans but not the time read, so it stays equal until a
  // slice starts or ends or the Globex session changes.
  return {
    ...common,
    key,
    label,
    from,
    to,
    start,
    end,
    scheduledEnd,
    session,
    isTrading: true,
    primary,
    spans,
    overlays,
    text: sentences.join(' '),
    signature: [globexStart, ...spans.flatMap(span => [span.key, span.start, span.scheduledEnd])].join(':'),
  };
}
