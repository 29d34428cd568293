/*
 * Simulates an economic calendar, as a JSON feed of the current week and as HTML pages of a day,
 * week or month. Its lines come from two sources: small releases, speeches and holidays made up
 * per trading day from seeded random numbers, and the larger publications of `releasesBetween`.
 * `linesBetween` joins and sorts them and takes away the results that aren't out yet, so feed and
 * pages agree. Dates are midnights in UTC, while times are real moments counted from midnight in
 * New York.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { nyCashClose } from '../../src/market-time/time/cash-calendar';
import { calendarDay, dateText, inNewYork, newYorkDate } from '../../src/market-time/time/clock';
import { Random } from '../random';
import type { ServiceWorld } from '../world';
import { releasesBetween } from './releases';

/** One line of the calendar. */
interface Line {
  /**
   * A moment in milliseconds. For an all-day line it is noon UTC and serves only to sort it and
   * find its date.
   */
  time: number;
  currency: string;
  title: string;
  impact: 'High' | 'Medium' | 'Low' | 'Non-Economic';
  allDay?: boolean;
  forecast?: string;
  previous?: string;
  /**
   * Missing for speeches and holidays, and taken away by `linesBetween` until the result is out.
   */
  actual?: string;
}

const minute = 60_000;
/** The calendar has a result some seconds after it was published. */
const delay = 8_000;
/**
 * The place in this list is the month's number from zero, both for reading addresses and for
 * writing dates.
 */
const months = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
/** What stands behind a number, by the first word of its unit. */
const suffixes: Record<string, string> = { '%': '%', Thousand: 'K', Million: 'M' };
/**
 * Keeps the Date that exists when the module loads, so replacing the global one later doesn't
 * change the calculations here.
 */
const RealDate = Date;

/** Small releases of the trading day, so that the next one is never far: their title, unit and usual value. */
const dayReleases: [minute: number, title: string, suffix: string, level: number, spread: number][] = [
  [600, 'Regional Manufacturing Index', '', 4.2, 7],
  [630, 'Crude Oil Inventories', 'M', -1.4, 3],
  [660, 'Leading Index m/m', '%', 0.1, 0.2],
  [690, 'Treasury Bill Auction', '%', 3.71, 0.05],
  [750, 'Mortgage Applications', '%', 1.2, 4],
  [780, 'Long Bond Auction', '%', 4.24, 0.08],
  [840, 'Services Activity Index', '', 51.3, 1.2],
  [900, 'Consumer Credit Change', 'B', 8.7, 3],
];

function smallReleases(date: number): Line[] {
  // The seed is the release's place and the day's number less `back`, so a date gives the same
  // values at each request. Going back 1 repeats what the day before had as its actual value:
  // Tuesday's previous is Monday's actual. The forecast goes back 3000 days to get a draw of its
  // own.
  const value = (place: number, back: number, [, , suffix, level, spread]: (typeof dayReleases)[number]) => {
    const random = new Random(place + 11, date / calendarDay - back);
    // Narrow spreads need the second decimal to show any movement: 0.05 and 0.08 get two, while
    // 0.1 and above get one.
    const decimals = spread < 0.1 ? 2 : 1;
    // A rounded zero has no sign.
    const rounded = Number((level + spread * random.normal() * 0.6).toFixed(decimals)) || 0;
    return `${rounded.toFixed(decimals)}${suffix}`;
  };
  return dayReleases.map((release, place) => ({
    time: inNewYork(date, release[0]),
    currency: 'USD',
    title: release[1],
    impact: 'Low',
    forecast: value(place, 3000, release),
    previous: value(place, 1, release),
    actual: value(place, 0, release),
  }));
}

function dayLines(date: number): Line[] {
  // A day without a cash close gets no lines at all, not even the holiday of the first of the
  // month.
  if (!nyCashClose(dateText(date), date)) return [];
  // One draw decides both whether there is a speech and which: below 0.3 it is at 12:15, from 0.3
  // to below 0.6 at 13:15, and above that there is none.
  const speech = new Random(5, date / calendarDay).next();
  const lines = smallReleases(date);
  if (speech < 0.6)
    lines.push({
      time: inNewYork(date, speech < 0.3 ? 735 : 795),
      currency: 'USD',
      title: speech < 0.3 ? 'FOMC Member Speaks' : 'Treasury Secretary Speaks',
      impact: 'Medium',
    });
  // Noon UTC falls on the same date in New York, so the line stays on its day in either zone.
  if (new RealDate(date).getUTCDate() === 1)
    lines.push({
      time: date + calendarDay / 2,
      currency: 'JPY',
      title: 'Bank Holiday',
      impact: 'Non-Economic',
      allDay: true,
    });
  return lines;
}

/** The lines from one date to another (its end excluded), with the results that are out. */
function linesBetween(from: number, end: number, now: number): Line[] {
  // The count leaves the end date out. Both ends are UTC midnights, so each step is exactly one
  // day, whatever the clocks in New York do.
  const days = Array.from({ length: Math.round((end - from) / calendarDay) }, (_, index) =>
    dayLines(from + index * calendarDay),
  ).flat();
  // One millisecond is taken off so that a release at the end date's midnight belongs to the next
  // span.
  const published = releasesBetween(inNewYork(from, 0), inNewYork(end, 0) - 1).map(
    ({ series, time, actual, previous, consensus }): Line => {
      // A value of 175 without decimals, in a unit that begins with "Thousand", becomes "175K". A
      // unit whose first word isn't listed gets no suffix.
      const text = (value: number) =>
        `${value.toFixed(series.decimals)}${suffixes[series.unit.split(' ')[0]] ?? ''}`;
      return {
        time,
        currency: series.currency,
        title: series.title,
        impact: series.impact,
        forecast: text(consensus),
        previous: text(previous),
        actual: text(actual),
      };
    },
  );
  // A result due at 8:30:00 shows from 8:30:08 on. Until then the line is copied with its actual
  // value removed, while its forecast and previous value stay.
  return [...days, ...published]
    .sort((a, b) => a.time - b.time)
    .map(line => (line.time + delay <= now ? line : { ...line, actual: undefined }));
}

/**
 * Steps back to the Sunday that begins the week: a Wednesday goes back three days, and a Sunday
 * stays where it is.
 */
const sunday = (date: number) => date - new RealDate(date).getUTCDay() * calendarDay;

function feed(now: number): object[] {
  const start = sunday(newYorkDate(now));
  // A missing forecast or previous value becomes an empty text, but a missing actual value leaves
  // its key out, so a caller tells a pending result by the absent key.
  return linesBetween(start, start + 7 * calendarDay, now).map(({ time, currency, title, ...line }) => ({
    title,
    country: currency,
    date: new RealDate(time).toISOString().replace('.000Z', '+00:00'),
    impact: line.impact === 'Non-Economic' ? 'Holiday' : line.impact,
    forecast: line.forecast ?? '',
    previous: line.previous ?? '',
    ...(line.actual && { actual: line.actual }),
    ...(line.allDay && { allDay: true }),
  }));
}

/** The dates that a page shows, from its address: `week=dec20.2026`. */
function pageSpan({ searchParams }: URL): [number, number] | undefined {
  for (const period of ['day', 'week', 'month']) {
    // `dec20.2026` gives "dec", "20" and "2026". The day may be left out, as in `dec.2026`, and
    // then the first of the month is taken.
    const [, name, day, year] = searchParams.get(period)?.match(/^([a-z]{3})(\d{0,2})\.(\d{4})$/) ?? [];
    if (!name) continue;
    const month = months.indexOf(name);
    const start = RealDate.UTC(+year, month, Number(day) || 1);
    // UTC carries a month past December into the next year, so the end of December 2026 is 1
    // January 2027.
    if (period === 'month') return [start, RealDate.UTC(+year, month + 1, 1)];
    // A week runs seven days from the day that was given and isn't moved back to a Sunday.
    return [start, start + (period === 'week' ? 7 : 1) * calendarDay];
  }
  return undefined;
}

function clockText(time: number): string {
  // Minutes since midnight in New York: 810 gives hour 13 and "1:30pm", and 0 gives "12:00am",
  // since the remainder 0 is replaced by 12.
  const clock = (time - inNewYork(newYorkDate(time), 0)) / minute;
  const hour = Math.floor(clock / 60);
  return `${hour % 12 || 12}:${String(clock % 60).padStart(2, '0')}${hour < 12 ? 'am' : 'pm'}`;
}

function page([from, end]: [number, number], now: number): string {
  // These two remember the row before. Date and time are left blank where they repeat, so a reader
  // has to carry them down.
  let day = '';
  let clock = '';
  const rows = linesBetween(from, end, now).map(line => {
    const date = line.allDay ? dateText(line.time) : dateText(newYorkDate(line.time));
    const isNewDay = date !== day;
    const time = line.allDay ? 'All Day' : clockText(line.time);
    // The first row of a day shows its time even if the last row of the day before had the same
    // one.
    const shown = isNewDay || time !== clock ? time : '';
    [day, clock] = [date, time];
    const value = new RealDate(date);
    const name = months[value.getUTCMonth()].replace(/^./, first => first.toUpperCase());
    const cell = (kind: string, text = '') => `<td class="calendar__cell calendar__${kind}">${text}</td>`;
    const label = line.impact === 'Non-Economic' ? 'Non-Economic' : `${line.impact} Impact Expected`;
    return `<tr class="calendar__row">${[
      cell('date', isNewDay ? `<span class="date">${name} ${value.getUTCDate()}</span>` : ''),
      cell('time', shown),
      cell('currency', line.currency),
      cell('impact', `<span title="${label}"></span>`),
      cell('event', `<span class="calendar__event-title">${line.title}</span>`),
      cell('actual', line.actual),
      cell('forecast', line.forecast),
      cell('previous', line.previous),
    ].join('')}</tr>`;
  });
  // The heading names the month of the first day, also when a week runs on into the next.
  const first = new RealDate(from);
  const title = `${months[first.getUTCMonth()]} ${first.getUTCFullYear()}`;
  return `<!doctype html><title>Calendar</title><h1>${title}</h1><p>Calendar Time Zone: America/New_York\n</p><table>${rows.join('')}</table>`;
}

/** The simulated economic calendar: the weekly feed and the pages of a day, a week or a month. */
export function createForexFactory({ clock, faults }: ServiceWorld) {
  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = (status: number, type: string, body: string) => {
      response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' });
      response.end(body);
    };
    const fault = faults.take(path);
    // The delay is in played time: 10,000 ms at speed 10 makes the caller wait one real second. It
    // can be combined with each of the faults below.
    if (fault?.delay) await wait(fault.delay / clock.played.speed);
    // The response is neither written nor ended, so the caller is left waiting until a side closes
    // the connection.
    if (fault?.answer === 'silence') return;
    if (fault?.status) return send(fault.status, 'text/plain', '');
    if (fault?.answer === 'malformed') return send(200, 'application/json', '{"title":');
    // Read after the delay, so a slow answer includes results that came out while it waited.
    const now = clock.now();
    if (path === '/ff_calendar_thisweek.json')
      return send(200, 'application/json', JSON.stringify(feed(now)));
    const span = path === '/calendar' && pageSpan(new URL(request.url ?? '/', 'http://desk'));
    if (!span) return send(404, 'text/plain', 'Not found.');
    send(200, 'text/html; charset=utf-8', page(span, now));
  };
}
