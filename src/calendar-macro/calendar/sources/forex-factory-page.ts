import { calendarDay } from '../../../market-time/time/clock';
import { zoneClock } from '../../../market-time/time/wall-time';
import type { CalendarRow, Impact } from '../types';
import { CalendarSourceError } from './source-error';

const monthNames = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
const minuteLength = 60_000;

const impactWords: Record<string, Impact> = {
  high: 'High',
  red: 'High',
  med: 'Medium',
  medium: 'Medium',
  ora: 'Medium',
  orange: 'Medium',
  low: 'Low',
  yel: 'Low',
  yellow: 'Low',
  'non-economic': 'Non-Economic',
  gra: 'Non-Economic',
  gray: 'Non-Economic',
  grey: 'Non-Economic',
};

const textOf = (element: Element | null | undefined) =>
  element?.textContent.replace(/\s+/g, ' ').trim() ?? '';

const cell = (row: Element, name: string) => row.querySelector(`td.calendar__${name}, td.${name}`);

/** The impact that the row's icon tells, by its title or else by its class. */
function readImpact(row: Element): Impact | undefined {
  const box = cell(row, 'impact');
  const icon = box?.querySelector('[title], [class*="impact-"]');
  const word = icon?.getAttribute('title')?.trim().split(/\s+/)[0].toLowerCase() ?? '';
  const [, color = ''] =
    `${icon?.getAttribute('class')} ${box?.className}`.toLowerCase().match(/impact-(\w+)/) ?? [];
  return impactWords[word] ?? impactWords[color];
}

/** The date value that a text such as "Wed Jan 2" names, in the year that brings it near the page's span. */
function readDate(text: string, start: number, end: number): number | undefined {
  const [, name = '', day] = text.match(/\b([a-z]{3})\s+(\d{1,2})\b/i) ?? [];
  const month = monthNames.indexOf(name.toLowerCase());
  if (month < 0) return undefined;
  const year = new Date(start).getUTCFullYear();
  return [year - 1, year, year + 1]
    .map(candidate => Date.UTC(candidate, month, Number(day)))
    .find(date => date >= start - calendarDay && date < end + calendarDay);
}

/** The minute of the day that a time cell names, or "all day"; undefined for a tentative time. */
function readMinute(text: string): number | 'all day' | undefined {
  if (/^all day$/i.test(text)) return 'all day';
  const [, hours, minutes, half] = text.match(/^(\d{1,2}):(\d\d)\s*(am|pm)?$/i) ?? [];
  if (!hours || Number(hours) > 23 || Number(minutes) > 59) return undefined;
  const hour = half ? (Number(hours) % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : Number(hours);
  return hour * 60 + Number(minutes);
}

/** The publications of a calendar page that shows the dates from `start` to `end`. */
export function parseForexFactoryPage(
  page: Document,
  start: number,
  end = start + 7 * calendarDay,
): CalendarRow[] {
  const [, zone = ''] = page.body.textContent.match(/calendar\s*time\s*zone\s*:\s*([\w+/-]+)/i) ?? [];
  const timeOfWall = zoneClock(zone);
  if (!timeOfWall) throw new CalendarSourceError('Fuseau horaire Forex Factory introuvable.');
  const rows: CalendarRow[] = [];
  let date: number | undefined;
  let minute: number | 'all day' | undefined;

  for (const row of page.querySelectorAll('tr.calendar__row, tr.calendar_row')) {
    const dateCell = cell(row, 'date');
    const dateLabel = textOf(dateCell?.querySelector('span.date') ?? dateCell);
    if (dateLabel) {
      date = readDate(dateLabel, start, end);
      minute = undefined;
    }
    // Publications of one moment name their time only once.
    const timeLabel = textOf(cell(row, 'time'));
    if (timeLabel) minute = readMinute(timeLabel);

    const country = textOf(cell(row, 'currency'));
    const title = textOf(row.querySelector('.calendar__event-title') ?? cell(row, 'event'));
    const impact = readImpact(row);
    if (date === undefined || minute === undefined || !/^[A-Z]{3}$/.test(country) || !title || !impact)
      continue;
    const allDay = minute === 'all day';
    const time = allDay ? date + calendarDay / 2 : timeOfWall(date + Number(minute) * minuteLength);
    if (time === undefined) continue;
    rows.push({
      date: new Date(time).toISOString(),
      country,
      title,
      impact,
      allDay,
      category: row.getAttribute('data-event-type') ?? row.getAttribute('data-eventtype'),
      actual: textOf(cell(row, 'actual')),
      forecast: textOf(cell(row, 'forecast')),
      previous: textOf(cell(row, 'previous')),
    });
  }
  if (!rows.length)
    throw new CalendarSourceError('Aucune annonce horaire lisible sur la page Forex Factory.');
  return rows;
}
