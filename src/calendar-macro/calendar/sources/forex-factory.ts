import { calendarDay } from '../../../market-time/time/clock';
import { isAndroid } from '../../../shell/android';
import { endpoints } from '../../../shell/endpoints';
import { limitedBody } from '../../../shell/net/limited-body';
import { request } from '../../../shell/net/request';
import { dateValue, monthStart } from '../dates';
import { readCalendarRows } from '../rows';
import type { CalendarRow } from '../types';
import { parseForexFactoryPage } from './forex-factory-page';
import { CalendarSourceError } from './source-error';

/** Whether the pages of the site can be read; the Android host can't. */
export const canReadForexFactoryPages = !isAndroid;

const months = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
const week = 7 * 86_400_000;

/** The address of the calendar page that shows a day, a week or a month, from the UTC date of a time. */
export function forexFactoryUrl(period: 'day' | 'week' | 'month', utcDate: number): string {
  const date = new Date(utcDate);
  const day = period === 'month' ? '' : date.getUTCDate();
  return `${forexFactoryCalendar()}?${period}=${months[date.getUTCMonth()]}${day}.${date.getUTCFullYear()}`;
}

/** The address of the calendar page as the site opens it. */
export const forexFactoryCalendar = (): string => `${endpoints.forexFactory.url}/calendar`;

/** What goes on for longer is no calendar. */
const longestPage = 8_000_000;

/** The text of an address of the site. A body that stops coming would hold up the calendar for good. */
const read = (url: string, what: string): Promise<string> =>
  request(url, { cache: 'no-cache', redirect: 'follow' }, async response => {
    const { ok, status } = response;
    if (!ok) throw new CalendarSourceError(`${what} Forex Factory indisponible (${status}).`, status);
    return new TextDecoder().decode(await limitedBody(response, longestPage));
  });

/** A week has about a hundred publications. With many more the feed is broken, and to list them would block the page. */
const mostOfWeek = 1000;

/** Reads the publications of the current week from the weekly feed. */
export async function loadForexFactoryFeed(): Promise<CalendarRow[]> {
  const text = await read(`${endpoints.forexFactoryFeed.url}/ff_calendar_thisweek.json`, 'Flux');
  const rows = readCalendarRows(JSON.parse(text));
  if (rows.length > mostOfWeek)
    throw new CalendarSourceError('Le flux Forex Factory contient trop d’annonces pour une semaine.');
  return rows;
}

async function loadPage(url: string, start: number, end: number): Promise<CalendarRow[]> {
  const page = new DOMParser().parseFromString(await read(url, 'Page'), 'text/html');
  return parseForexFactoryPage(page, start, end);
}

/** Reads the publications of the week that begins on a Sunday (UTC midnight). */
export function loadForexFactoryWeek(sunday: number): Promise<CalendarRow[]> {
  return loadPage(forexFactoryUrl('week', sunday), sunday, sunday + week);
}

const monthBounds = (month: string): [number, number] => {
  const start = dateValue(`${month}-01`);
  return [start, monthStart(start, 1)];
};

/** Reads the publications of a month written YYYY-MM. */
export function loadForexFactoryMonth(month: string): Promise<CalendarRow[]> {
  const [start, end] = monthBounds(month);
  return loadPage(forexFactoryUrl('month', start), start, end);
}

/** A month's first and last publications lie at most this far from its ends: a weekend between holidays. */
const quietEdge = 5 * calendarDay;

/** The publications of a month page that the trader has saved. A past month is kept for good: only a whole one will do. */
export function readForexFactoryCalendarFile(html: string, month: string): CalendarRow[] {
  const page = new DOMParser().parseFromString(html, 'text/html');
  const [start, end] = monthBounds(month);
  const name = months[new Date(start).getUTCMonth()];
  if (!new RegExp(`\\b${name}[a-z]*\\s+${month.slice(0, 4)}\\b`, 'i').test(page.body.textContent))
    throw new CalendarSourceError('La page enregistrée ne correspond pas au mois demandé.');
  const rows = parseForexFactoryPage(page, start, end);
  const times = rows.map(({ date }) => Date.parse(date));
  const spansMonth = Math.min(...times) < start + quietEdge && Math.max(...times) >= end - quietEdge;
  // The site fills its rows only as they are scrolled into sight.
  if (!spansMonth || page.querySelector('.calendar__cell--blank'))
    throw new CalendarSourceError(
      'La page enregistrée ne couvre pas tout le mois. Affiche le mois entier et fais-le défiler jusqu’en bas avant de l’enregistrer.',
    );
  return rows;
}
