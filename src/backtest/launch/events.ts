import { calendarDay, inNewYork, newYorkDate, sessionClock } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import { monthName } from '../../shell/formats';
import { counted, plural } from '../../shell/french';
import type { TestEvent } from '../run/types';
import type { LaunchWatch, TestCalendar, TestEarnings } from './types';

/** Events around a test, and what the trader should know of their coverage. */
export interface FoundEvents {
  events: TestEvent[];
  notes: string[];
}

/** Loads the releases of a period. */
export async function economicEvents(
  calendar: TestCalendar,
  { start, end }: Span,
  { signal, say }: Pick<LaunchWatch, 'signal' | 'say'>,
): Promise<FoundEvents> {
  const report = await calendar.loadHistory(sessionClock(start).date, sessionClock(end - 1).date, {
    signal,
    progress: month => say(`Calendrier économique · ${monthName(month)}`),
  });
  const events = calendar.getEvents().flatMap(({ time, allDay, cancelled }): TestEvent[] => {
    if (cancelled || time === undefined || time < start - calendarDay || time >= end + calendarDay) return [];
    return allDay
      ? [{ kind: 'news', time, dateOnly: true, end: inNewYork(newYorkDate(time) + calendarDay, 0) }]
      : [{ kind: 'news', time, dateOnly: false }];
  });
  // A month known by the official labour dates alone lacks every other release.
  const incomplete = new Set([...report.failures.map(({ month }) => month), ...report.blsMonths]).size;
  const notes = incomplete ? [`${incomplete} mois macro sans couverture complète`] : [];
  if (!events.length) notes.push('Aucune annonce économique connue sur la période');
  return { events, notes };
}

/** The known results of a period: of the companies that a text names, else of all. */
export function earningsEvents(
  earnings: Pick<TestEarnings, 'getEarnings'>,
  period: Span,
  typed: string,
): FoundEvents {
  const symbols: string[] = typed.toUpperCase().match(/[^\s,;]+/g) ?? [];
  const events = earnings
    .getEarnings()
    .filter(({ time, end }) => time < period.end + calendarDay && end > period.start - calendarDay)
    .filter(({ symbol }) => !symbols.length || symbols.includes(symbol))
    .map(({ time, end, dateOnly }): TestEvent => ({ kind: 'earnings', time, end, dateOnly }));
  const note = events.length
    ? `Filtre earnings sur ${counted(events.length, 'date importée')} ou disponible${plural(events.length)}, couverture historique à vérifier`
    : 'Aucun résultat d’entreprise chargé pour cette période';
  return { events, notes: [note] };
}
