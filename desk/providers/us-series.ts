/*
 * Serves the history of a few US figures in two shapes: an object for Alpha Vantage and CSV text
 * for FRED. Both take their rows from periodsOf, which replays the releases of the last five
 * years, so these numbers agree with the calendars. Where a release tells a rate of change, it is
 * chained into a level first.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { dateValue, monthStart } from '../../src/calendar-macro/calendar/dates';
import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { publishedSeries, releasesOf } from './releases';

/** The level of a period from the published figure and the levels before it. */
type Level = (figure: number, before: number[]) => number;

/**
 * Each indicator must exist among the USD series of the releases, as periodsOf relies on finding
 * it. Without a level function the published figure is the value.
 */
const series: { id: string; name: string; indicator: string; level?: Level }[] = [
  {
    id: 'GDPC1',
    name: 'REAL_GDP',
    indicator: 'gdp',
    // The rate is yearly but the step is a quarter, hence the fourth root: 2 % on 21,000 gives
    // about 21,104.
    level: (yearly, before) => (before.at(-1) ?? 21_000) * (1 + yearly / 100) ** 0.25,
  },
  {
    id: 'CPIAUCSL',
    name: 'CPI',
    indicator: 'inflation',
    // Grows the level of twelve months earlier. The first twelve have none and start from a rising
    // base: 260, then 260.55. At 2.7 % the first is 267.02.
    level: (yearly, before) => (before.at(-12) ?? 260 + before.length * 0.55) * (1 + yearly / 100),
  },
  { id: 'UNRATE', name: 'UNEMPLOYMENT', indicator: 'unemployment' },
  { id: 'FEDFUNDS', name: 'FEDERAL_FUNDS_RATE', indicator: 'policy_rate' },
];

/** The periods published so far, as the calendars told them; one value is missing and one period hasn't ended. */
function periodsOf({ indicator, level }: (typeof series)[number], now: number) {
  const published = publishedSeries.find(one => one.currency === 'USD' && one.indicator === indicator)!;
  const levels: number[] = [];
  const periods = releasesOf(published, now - 5 * 365 * calendarDay, now).map(({ period, actual }, index) => {
    // Levels are kept unrounded and in order, since later ones build on them; the period shown as
    // missing still has its level here.
    levels.push(level?.(actual, levels) ?? actual);
    return { date: period, value: index === 2 ? '.' : levels[index].toFixed(3) };
  });
  const months = published.rhythm === 'quarterly' ? 3 : 1;
  // Goes back to the first month of the quarter: May is month 4, 4 % 3 = 1, so one month back to
  // April.
  const running = monthStart(now, -(new Date(now).getUTCMonth() % months));
  return [
    ...periods.filter(({ date }) => dateValue(date) < running),
    { ...periods.at(-1)!, date: dateText(running) },
  ];
}

/** Alpha Vantage's answer for one of its macro functions; nothing for another function. */
export function alphaMacroAnswer(name: string | null, now: number): object | undefined {
  const asked = series.find(one => one.name === name);
  // Newest first here, while the FRED download keeps the oldest first. The array is made anew for
  // each call, so reversing it in place touches nothing else.
  return asked && { name, data: periodsOf(asked, now).reverse() };
}

/** The simulated public downloads of FRED. */
export function createFred(world: ServiceWorld) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    if (await spoil(world, '/fred', response)) return;
    const { searchParams: query } = new URL(request.url!, 'http://desk');
    const asked = series.find(({ id }) => id === query.get('id'));
    response.writeHead(asked ? 200 : 404, { 'Content-Type': 'text/csv', 'Cache-Control': 'no-store' });
    if (!asked) return void response.end();
    const rows = periodsOf(asked, world.clock.now()).map(({ date, value }) => `${date},${value}`);
    // The empty last item ends the text with a line break.
    response.end([`observation_date,${asked.id}`, ...rows, ''].join('\n'));
  };
}
