import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { minute, sessionClock } from '../../market-time/time/clock';
import type { SessionOddsCounts } from '../../recognition/archive/types';
import { whole } from '../../shell/formats';
import { archiveFrames, type SessionContext, sessionContexts } from '../analysis/session-contexts';
import { journalPercent } from '../formats';
import { percentages } from '../percentages';
import type { ReversalContext } from '../readings/reversal-context';
import { frameDuration } from '../unit-window';
import type { OddsSource, SessionOdds } from './types';

/** Fewest cases of a time of day that count, and those from which it counts fully. */
const fewestCases = 25;
const fullCases = 100;
const releaseMinute = 8 * 60 + 30;
const nearRelease = 30 * minute;

/** The unit of the archive, in minutes, for a unit of the journal or else for a duration. */
export function archiveFrame(key: string, durationMs?: number): number | undefined {
  const minutes = (frameDuration(key) ?? 0) / minute;
  if (archiveFrames.includes(minutes)) return minutes;
  return Number.isFinite(durationMs) ? archiveFrames.find(frame => frame * minute >= durationMs!) : undefined;
}

/** What tells whether major figures come out at 08:30 New York. */
export interface ReleaseReaders {
  events?: readonly CalendarEvent[];
  isReleaseDate?(date: string): boolean;
}

/** Whether an important US figure of this morning is near. */
function isReleaseNear(events: readonly CalendarEvent[], now: number, date: string): boolean {
  return events.some(({ time, currency, allDay, cancelled, impact }) => {
    if (currency !== 'USD' || allDay || cancelled || (impact !== 'High' && impact !== 'Medium')) return false;
    if (!(Math.abs(time! - now) <= nearRelease)) return false;
    const clock = sessionClock(time!);
    return clock.date === date && clock.minute === releaseMinute;
  });
}

/**
 * How the next bar of a unit ended after a reading like this one, at times of day like this one: the closer a time of
 * day and the more cases it has, the more it counts.
 */
export function sessionOdds(
  archive: SessionOddsCounts,
  minutes: number,
  context: Pick<ReversalContext, 'kind' | 'direction'> | undefined,
  now: number,
  { events = [], isReleaseDate }: ReleaseReaders = {},
): SessionOdds | undefined {
  if (!context || !Number.isFinite(now) || !archiveFrames.includes(minutes)) return undefined;
  const { date, minute: dayMinute } = sessionClock(now);
  const isReleaseDay = isReleaseDate?.(date) || isReleaseNear(events, now, date);
  const { session, hour, window, release } = sessionContexts(dayMinute, isReleaseDay);
  const all: SessionContext = { key: 'all', label: 'toutes heures' };
  const candidates: readonly (readonly [SessionContext | undefined, number])[] = window
    ? [
        [release, 50],
        [window, release ? 15 : 60],
        [session, release ? 20 : 25],
        [hour, 10],
        [all, 5],
      ]
    : [
        [session, 60],
        [hour, 30],
        [all, 10],
      ];

  const sources: OddsSource[] = [];
  for (const [time, base] of candidates) {
    const counts = time && archive[`${minutes}/${context.kind}/${context.direction}/${time.key}`];
    if (!counts) continue;
    const n = counts[0] + counts[1] + counts[2];
    if (n >= fewestCases) sources.push({ ...time, counts, n, weight: base * Math.min(n / fullCases, 1) });
  }
  const total = sources.reduce((sum, { weight }) => sum + weight, 0);
  if (!total) return undefined;
  const share = (outcome: 0 | 1 | 2) =>
    sources.reduce((sum, { counts, n, weight }) => sum + (weight * counts[outcome]) / n, 0) / total;
  return {
    probabilities: [share(0), share(1), share(2)],
    minutes,
    context,
    session: session?.label,
    window: window?.label,
    sources,
    total,
    hasRelease: sources.some(({ key }) => key === release?.key),
  };
}

const readings = {
  reversal: 'après signal de retournement',
  exhausted: 'après épuisement',
  trend: 'en tendance',
} as const;

/** The odds as one line of the journal; empty without odds. */
export function sessionOddsText(odds: SessionOdds | undefined): string {
  if (!odds) return '';
  const { probabilities, minutes, context, session, window, sources } = odds;
  // Whole per cents that add up to 100.
  const shares = percentages(probabilities.map((share, outcome) => [`${outcome}`, share]));
  const percent = (outcome: number) => journalPercent(shares[outcome] / 100);
  const direction = context.direction > 0 ? 'haussière' : 'baissière';
  return [
    session,
    window,
    `NQ · prochaine bougie de ${minutes} min ${readings[context.kind]}`,
    `continuation ${direction} ${percent(0)} · pause/correction ${percent(1)} · retournement ${percent(2)}`,
    `${whole(sources[0].n)} cas pour « ${sources[0].label} »`,
  ]
    .filter(Boolean)
    .join(' · ');
}
