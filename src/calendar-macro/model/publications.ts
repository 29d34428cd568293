import { calendarDay, dateText, newYorkDate } from '../../market-time/time/clock';
import { dateValue, newYorkDay } from '../calendar/dates';
import { isPublicationValue } from '../calendar/values';
import { macroCountry } from './countries';
import { timeOf, withAlternates } from './replay-releases';
import { macroSourceRank } from './source-policy';
import type { MacroRelease } from './types';

/** Which publications are listed. */
export interface PublicationQuestion {
  now: number;
  /** New York days, today included: 1 to 7. */
  days: number;
  direction: 'past' | 'future';
  /** All of them when it is empty. */
  countries: readonly string[];
}

/** A listed publication; one that is still to come has no result. */
export type PublicationRow = MacroRelease & { title: string; date: string; scheduled: boolean };

/** What was received for some days, whether it scores or not. */
export interface PublicationWindow {
  rows: PublicationRow[];
  from: string;
  to: string;
  actual: number;
  consensus: number;
  /** Results for which nobody told what was expected. */
  missingConsensus: number;
}

/** The first of these values that says something. */
export const givenValue = (...values: unknown[]): number | string | undefined =>
  values.find(value => isPublicationValue(value) && String(value).trim().toLowerCase() !== 'null') as
    | number
    | string
    | undefined;

/** The publications of the last or next days, those of the preferred source first. */
export function macroPublicationWindow(
  economy: readonly MacroRelease[],
  { now, days, direction, countries }: PublicationQuestion,
): PublicationWindow {
  const span = ((Number.isInteger(days) && days >= 1 && days <= 7 ? days : 7) - 1) * calendarDay;
  const isPast = direction === 'past';
  const today = newYorkDay(now);
  const from = dateText(newYorkDate(now) - (isPast ? span : 0));
  const to = dateText(newYorkDate(now) + (isPast ? 0 : span));
  const kept = new Map<string, PublicationRow>();
  for (const event of withAlternates(economy)) {
    const time = Number.isFinite(event.time) ? event.time : undefined;
    // Most of a year's publications lie far away, and a New York date is dear.
    if (event.cancelled || Math.abs(time! - now) > 8 * calendarDay) continue;
    if (timeOf(event.knownAt) > now || timeOf(event.fetchedAt) > now) continue;
    const date = time === undefined ? event.date : newYorkDay(time);
    const title = event.title?.trim();
    const country = macroCountry(event);
    if (!title || !date || date < from || date > to) continue;
    if (countries.length && !countries.includes(country!)) continue;
    const scheduled = time === undefined ? date > today : time > now;
    // FXMacroData names one release differently in its calendar and in its histories.
    const name =
      event.indicator && macroSourceRank(event) === 0
        ? [event.indicator, country]
        : [event.provider ?? event.source, event.id, title];
    const identity = [...name, time ?? date, event.currency].join('|');
    const actual = scheduled ? undefined : event.actual;
    kept.set(identity, { ...event, time, title, date, country, scheduled, actual });
  }
  const group = (row: PublicationRow) => Math.sign(macroSourceRank(row));
  const moment = (row: PublicationRow) => row.time ?? dateValue(row.date) + calendarDay / 2;
  const rows = [...kept.values()].sort(
    (a, b) => group(a) - group(b) || (moment(a) - moment(b)) * (isPast ? -1 : 1),
  );
  const hasConsensus = (row: PublicationRow) => givenValue(row.forecast, row.consensus) !== undefined;
  const published = rows.filter(row => givenValue(row.actual) !== undefined);
  return {
    rows,
    from,
    to,
    actual: published.length,
    consensus: rows.filter(hasConsensus).length,
    missingConsensus: published.filter(row => !hasConsensus(row)).length,
  };
}
