/*
 * Runs the archive loader against a live market whose `fetch` is replaced, so each test decides
 * what the provider answers. `open` builds the series and hands back `load` to start a request and
 * `leave` to take the market away. The tests then read the joined bars through `chartBars` as
 * offsets from `end` in steps of five minutes, where 0 is the first loaded bar and negative
 * numbers come from the archive. `open` replaces the global `fetch` again at each call, so a test
 * that opens twice must have finished its first load before.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import type { LiveMarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { chartBars } from '../chart-data';
import type { ChartSource } from '../chart-source';
import { canLoadArchive, keepArchivesWhole, loadChartArchive } from './history-archive';

const end = Date.parse('2026-03-04T15:00Z');
const bar = (time: number): Bar => ({ time, o: 1, h: 1, l: 1, c: 1, v: 1 });

function open(answer: (request: { startTime: string; endTime: string }) => Response) {
  const market = createLiveState('zirivez');
  market.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  const series: ChartSource = market.series.get('5m')!;
  // Ten closed bars, offsets 0 to 9. The loader takes its limit from the first one, so the request
  // ends one millisecond before `end`.
  series.closed = Array.from({ length: 10 }, (_, index) => bar(end + index * 5 * minute));
  let shown: LiveMarketState | undefined = market;
  vi.stubGlobal('fetch', async (_: string, { body }: RequestInit) => answer(JSON.parse(String(body))));
  const load = () =>
    loadChartArchive(
      { market: () => shown, token: () => 'token', requestChart: () => {}, rejectSession: () => {} },
      '5m',
    );
  // After `leave` the context answers no market, which is how the loader notices that its state is
  // no longer the current one.
  return { market, series, load, leave: () => (shown = undefined) };
}
afterEach(() => {
  vi.unstubAllGlobals();
});

const row = (time: number) => ({ t: new Date(time).toISOString(), o: 1, h: 1, l: 1, c: 1, v: 1 });
const reply = (times: number[]) => Response.json({ success: true, bars: times.map(row) });

test('the deepest history is asked for once and stands before the loaded bars', async () => {
  const { series, load, market } = open(({ startTime, endTime }) => {
    expect(Date.parse(endTime)).toBe(end - 1);
    // 20,000 bars of 5 minutes are 69.4 days; times 2.25 that is 156.25, rounded up to 157, and 5
    // more make 162.
    expect(Date.parse(endTime) - Date.parse(startTime)).toBe(162 * 1440 * minute);
    // The bar at `end` is loaded already and must be filtered out: two older bars and the ten held
    // ones make 12.
    return reply([end - 10 * minute, end - 5 * minute, end]);
  });
  await load();
  expect(chartBars(series)).toHaveLength(12);
  expect(canLoadArchive('5m', series)).toBe(false);

  // The series goes on and drops its oldest bars: the archive has kept them.
  keepArchivesWhole(market);
  // Offsets 0 to 3 leave the series here, yet the list below still has them, from the copy in the
  // archive.
  series.closed = series.closed.slice(4);
  expect(chartBars(series).map(({ time }) => (time - end) / (5 * minute))).toEqual([
    -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9,
  ]);
});

test('bars that the series drops while the answer is on its way leave no hole', async () => {
  const { series, load } = open(() => reply([end - 5 * minute]));
  const loading = load();
  // `load` has run up to its first wait by now and copied the closed bars, so this removal in
  // place can't reach its copy.
  series.closed.splice(0, 2);
  await loading;
  expect(chartBars(series).map(({ time }) => (time - end) / (5 * minute))).toEqual([
    -1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9,
  ]);
});

test('a failure is told and may be tried again; an answer that comes too late is dropped', async () => {
  // An answer without `bars` counts as a failure. It leaves no archive behind, which is what lets
  // `canLoadArchive` agree to another try.
  const refused = open(() => Response.json({ success: true }));
  await refused.load();
  expect(refused.series).toMatchObject({ chartArchiveError: true, chartArchiveLoading: false });
  expect(canLoadArchive('5m', refused.series)).toBe(true);

  const late = open(() => reply([end - 5 * minute]));
  const loading = late.load();
  late.leave();
  await loading;
  expect(late.series.chartArchive).toBeUndefined();
});
