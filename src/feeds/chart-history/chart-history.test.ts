/*
 * Checks the chart history end to end against an in-process desk whose prices come from one shared
 * tape. The helper builds a live state holding a few bars, points the stubbed fetch at the service
 * or the relays, and gives the history a chart whose unit and bar count a test can change. A test
 * then asks for bars, advances the fake clock so that the reads finish, and compares the result
 * with what the same tape gives for that range. The last test needs none of this and merges days
 * directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import { connectInProcess } from '../../../desk/in-process';
import { type BarLength, Tape } from '../../../desk/market/tape';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { relayPorts } from '../../../desk/relays/state';
import { createWorld } from '../../../desk/world';
import { hour } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { silentAlerts } from '../alert-sink';
import { createLiveState } from '../market-state';
import { ibkrRelaySessionKey } from '../relays/relay-http';
import type { FeedKey } from '../types';
import { mergeDays } from './broker-days';
import { createChartHistory } from './chart-history';

/**
 * A Friday morning with the day's session still running, so the newest complete day is the one
 * that ended on 5 March at 17:00. The broker tests below expect their days to stop there.
 */
const at = '2026-03-06T10:05';
/** One for all tests: making its years of days takes a while. */
const tape = new Tape();
const mnq = { offset: 0, volume: 'mnq' } as const;

beforeEach(() => void vi.useFakeTimers({ now: newYorkTime(at) }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A live chart of one unit with the bars that its feed has brought so far. */
function openChart(feed: FeedKey, key: string, length: BarLength, loaded: number) {
  // The shared tape replaces the world's own, so the bars that are served and the bars that are
  // expected have one source.
  const world = { ...createWorld({ at, tokenMinutes: 600 }), tape };
  const relays = connectRelaysInProcess(world);
  const service = connectInProcess(world);
  service.stop();
  vi.stubGlobal('fetch', feed === 'zirivez' ? service.fetch : relays.fetch);
  // The code of the running relay is put where the extension's session storage would hold it. The
  // stubbed `get` gives it whatever key is asked for.
  const { code } = relays.state.running.get(relayPorts.ibkr)!;
  vi.stubGlobal('chrome', { storage: { session: { get: async () => ({ [ibkrRelaySessionKey]: code }) } } });

  const state = createLiveState(feed);
  state.contract = { id: 'CON.F.US.MNQ.H26', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  // Both flags matter: without `historyLoaded`, `fillDays` does nothing and a chart of hours pages
  // nothing in.
  state.feedConnected = state.historyLoaded = true;
  const series = state.series.get(key)!;
  const now = Date.now();
  const bars = tape.bars(mnq, length, 0, now, loaded);
  // The newest bar is taken out as the forming one before the rest become the closed bars, so
  // `loaded` counts both: 150 gives 149 closed days and one forming. Its end lies an hour ahead,
  // beyond the longest wait of any test.
  series.current = { ...bars.pop()!, endTime: now + hour };
  series.closed = bars.map(bar => ({ ...bar, endTime: tape.bounds(length, bar.time).end }));

  // Read anew at each call, so a test widens the chart by changing `count` after the history was
  // created.
  const shown = { key, count: 60 };
  const readRithmicMinutes = async (_: string, start: number, end: number) =>
    tape.bars(mnq, { ms: 60_000 }, start, Math.min(end, Date.now()), 20_000);
  // No `stockDayReaders` are given, so the days of stocks from other providers stay out of these
  // tests.
  const history = createChartHistory({
    state: { market: state, token: world.tokens.issue('demo') },
    alerts: silentAlerts,
    requestPanel() {},
    requestChart() {},
    rejectSession() {},
    chartFrame: () => shown.key,
    chartBarCount: () => shown.count,
    ibkr: {},
    readRithmicMinutes,
  });
  return { state, series, shown, history, wait: (ms: number) => vi.advanceTimersByTimeAsync(ms) };
}

/**
 * Leaves out `endTime` and whatever else a bar carries, because bars that went through a feed have
 * fields that the tape's own need not have.
 */
const told = ({ time, o, h, l, c, v }: Bar) => [time, o, h, l, c, v];

test('VevozudU’s days are read back to what the chart shows, and no further', async () => {
  const { state, series, shown, history, wait } = openChart('zirivez', '1d', { days: 1 }, 150);
  history.refreshSelectedChartHistory(state);
  // The 150 days held already cover the 60 shown, so not even a record is made.
  expect(series.zirivezDailyHistory).toBeUndefined();
  shown.count = 420;
  history.refreshSelectedChartHistory(state);
  // The record is set before the first await, which is why it can be seen without advancing the
  // clock.
  expect(series.zirivezDailyHistory).toMatchObject({ wanted: 420, pending: true });
  await wait(5000);
  const days = [...series.closed, series.current!];
  expect(series.zirivezDailyHistory).toMatchObject({ pending: false, short: false, error: undefined });
  expect(days.map(told)).toEqual(tape.bars(mnq, { days: 1 }, 0, newYorkTime(at), 420).map(told));
});

test.each(['ibkr', 'rithmic'] as const)(
  '%s brings its days, those of the dated contract first',
  async feed => {
    const { state, series, history, wait } = openChart(feed, '1d', { days: 1 }, 7);
    history.refreshSelectedChartHistory(state);
    await wait(20_000);
    expect(state.brokerDailyHistory).toMatchObject({ pending: false, wanted: 60, short: false });
    // The 60 days end with Thursday's close; Friday's forming day must not be among them.
    const days = tape.bars(mnq, { days: 1 }, 0, newYorkTime('2026-03-05T17:00'), 60);
    expect(state.brokerDailyHistory!.bars.map(told)).toEqual(days.map(told));
    expect(series.closed.slice(-60).map(told)).toEqual(days.map(told));
  },
);

test.each(['ibkr', 'rithmic'] as const)(
  '%s brings the journal its days under a chart of hours',
  async feed => {
    const { state, history, wait } = openChart(feed, '1h', { ms: hour }, 40);
    // The chart shows hours, and only the hourly series was filled above. The days must still
    // arrive in the daily series, 60 of them as the journal asks.
    history.fillDays(state);
    await wait(20_000);
    const days = tape.bars(mnq, { days: 1 }, 0, newYorkTime('2026-03-05T17:00'), 60);
    expect(state.series.get('1d')!.closed.slice(-60).map(told)).toEqual(days.map(told));
  },
);

test.each(['ibkr', 'rithmic'] as const)(
  '%s pages older hours without a hole, one page a click',
  async feed => {
    const { state, series, shown, history, wait } = openChart(feed, '1h', { ms: hour }, 40);
    history.refreshSelectedChartHistory(state);
    await wait(5000);
    const archive = state.brokerChartArchives!.get('1h')!;
    // The 40 hours held fall short of the 60 shown, so the refresh has read one page unasked. The
    // call below must add exactly one more.
    expect(archive.pages).toBe(1);
    shown.count = 60;
    void history.extend(state, '1h');
    await wait(5000);
    expect(archive).toMatchObject({ pages: 2, pending: false, error: undefined });
    const bars = [...archive.bars, ...series.closed];
    // The range runs from the oldest paged hour to the start of the forming one. A missing or
    // repeated hour where two pages meet, or where the archive meets the series, would break the
    // equality.
    const wanted = tape.bars(mnq, { ms: hour }, bars[0].time, series.current!.time, bars.length);
    expect(bars.map(told)).toEqual(wanted.map(told));
  },
);

test('a day of the continuous series never replaces one of the dated contract', () => {
  const bar = (time: number, c: number, continuous: boolean) => ({ time, o: 1, h: 9, l: 1, c, continuous });
  // The close tells the origin: 1 for a known day, 2 for a new one. Day 1 stays at 1 because a
  // continuous bar may not replace a dated one. Day 2 is continuous on both sides and takes the
  // news, day 3 goes from continuous to dated, and day 0 is added and sorted to the front.
  const known = [bar(1, 1, false), bar(2, 1, true), bar(3, 1, true)];
  const news = [bar(1, 2, true), bar(2, 2, true), bar(3, 2, false), bar(0, 2, true)];
  expect(mergeDays(known, news).map(({ time, c }) => [time, c])).toEqual([
    [0, 2],
    [1, 1],
    [2, 2],
    [3, 2],
  ]);
});
