/*
 * Checks how releases are placed on the trading day and how far prices move after them, using
 * made-up one-minute bars. `minutes` builds a reader that hands its bars to the visitor of
 * `measureEconomicReleases`, and `horizons` keeps the lengths that got a report. Minutes count
 * from the Globex open at 18:00 in New York, so 08:30 is 870.
 */
import { expect, test } from 'vitest';
import type { TimedEvent } from '../types';
import { eventChartBounds } from './reaction-window';
import { economicReleases, forexFactoryReleases, measureEconomicReleases } from './release-stats';

type Visit = (
  date: string,
  minute: number,
  open: number,
  high: number,
  low: number,
  close: number,
  time: number,
) => void;

/** Minutes that each rise by a point. */
const minutes = (date: string, first: number, last: number, missing?: number) => (visit: Visit) => {
  for (let minute = first; minute <= last; minute++)
    if (minute !== missing) visit(date, minute, 100 + minute, 102 + minute, 99 + minute, 101 + minute, 0);
};
/**
 * The map has an entry for every horizon, even an unmeasured one, so empty lists have to be
 * dropped.
 */
const horizons = async (...[releases, read]: Parameters<typeof measureEconomicReleases>) =>
  [...(await measureEconomicReleases(releases, read))]
    .filter(([, found]) => found.length)
    .map(([length]) => length);

test('a missing minute ends the horizons of a release', async () => {
  const payrolls = economicReleases().filter(({ type, date }) => type === 'NFP' && date === '2025-01-10');
  expect(payrolls).toMatchObject([{ minute: 870, next: '2025-01-11' }]);
  expect(await horizons(payrolls, minutes('2025-01-10', 870, 1200))).toHaveLength(10);
  // Bars 870, 871 and 872 are there, so three minutes is the longest unbroken run.
  expect(await horizons(payrolls, minutes('2025-01-10', 870, 1200, 873))).toEqual([1, 2, 3]);
  // Without the release's own minute there is no opening price, so even later bars count for
  // nothing.
  expect(await horizons(payrolls, minutes('2025-01-10', 871, 1200))).toEqual([]);
  const [five] = (await measureEconomicReleases(payrolls, minutes('2025-01-10', 870, 880))).get(5)!;
  // Five minutes are bars 870 to 874: open 100 + 870, high 102 + 874, low 99 + 870, close 101 +
  // 874.
  expect(five).toMatchObject({ open: 970, high: 976, low: 969, close: 975, range: 7, change: 5 });
});

test('four hours after a Fed decision go on after the daily break', async () => {
  const fed = economicReleases().filter(({ type, date }) => type === 'FED' && date === '2025-01-29');
  const today = minutes('2025-01-29', 1200, 1379);
  // Minutes 1200 to 1379 are 180 bars up to the break; the longest horizon needs 240, so 60 must
  // come from the next trading date.
  expect(await horizons(fed, today)).toHaveLength(9);
  const both = (visit: Visit) => {
    today(visit);
    minutes('2025-01-30', 0, 59)(visit);
  };
  expect(await horizons(fed, both)).toHaveLength(10);
  const time = Date.parse('2025-01-29T21:50:00Z');
  // Ten minutes up to the break at 17:00, 60 of break and 20 after it make 90.
  expect(eventChartBounds(time, 30).end - time).toBe(90 * 60_000);
});

test('events outside the trading hours are listed, not measured', () => {
  const event = (date: string, allDay = false) =>
    ({ title: 'x', time: Date.parse(date), allDay }) as TimedEvent;
  const releases = forexFactoryReleases(
    [event('2026-03-07T15:00:00Z'), event('2026-03-06T01:00:00Z'), event('2026-03-05T12:00:00Z', true)],
    Infinity,
  );
  // Sorted by time: the all-day event has no minute, Thursday 20:00 in New York is minute 120 of
  // Friday's session, and Saturday falls after the end of Friday's.
  expect(releases.map(({ day, date, minute }) => [day, date, minute])).toEqual([
    ['2026-03-05', '2026-03-05', undefined],
    ['2026-03-05', '2026-03-06', 120],
    ['2026-03-07', '2026-03-06', undefined],
  ]);
});
