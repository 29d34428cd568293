/*
 * Checks which source fills the daily bars of a chart when the broker's own days are too few,
 * against a stubbed browser and stubbed answers. `openChart` builds one chart with its own
 * storage, permission and answers; `refresh` reads into `state.finvizDailyHistory`, and `shown`
 * and `prices` then join that history to the broker's series, so they need a refresh first. The
 * broker's days cost 1, those of Finviz 2 and those of EODHD 3, so a string such as 2222222111
 * tells both origin and order. Tests alter `world` between refreshes and read the requests from
 * `world.asked`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import { dailyCandles } from '../../../desk/providers/finviz-prices';
import { chartBars } from '../../chart/chart-data';
import { silentAlerts } from '../../feeds/alert-sink';
import type { ChartHistoryContext } from '../../feeds/chart-history/context';
import { allowFinvizDays, refreshFinvizDailyHistory } from '../../feeds/chart-history/stock-days';
import { createLiveState } from '../../feeds/market-state';
import { closedIbkrChartBars } from '../../feeds/relays/ibkr-bars';
import { ibkrEquityAsset } from '../../feeds/relays/ibkr-equities';
import { calendarDay, dateText, isWeekend } from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';
import { createEodhdDailyChart } from '../eodhd/daily-chart';
import { loadFinvizStockHistory } from '../finviz/stock-history';
import { withFinvizDailyHistory } from './chart-days';

// This is a Friday within New York trading hours, so today's bar is still open. Only Date is
// faked: timers and promises run as usual, and moving the clock later fires no timer.
beforeEach(() => void vi.useFakeTimers({ now: newYorkTime('2026-03-06T10:31'), toFake: ['Date'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The last weekdays up to today, which has not closed; the price tells who gave them. */
const days = (count: number, price: number) =>
  Array.from({ length: 60 }, (_, index) => Date.UTC(2026, 2, 6) - (59 - index) * calendarDay)
    .filter(date => !isWeekend(date))
    .slice(-count)
    .map(time => ({ time, o: price, h: price, l: price, c: price, v: 1 }));

const finvizDays = (count: number, ticker = 'AAPL') => new Response(dailyCandles(ticker, days(count, 2)));
const eodhdDays = () =>
  Response.json(
    days(30, 3).map(({ time }) => ({ date: dateText(time), open: 3, high: 3, low: 3, close: 3 })),
  );

/** A chart of ten days, of which the broker has three. */
function openChart(eodhdKey?: string) {
  // A test replaces these members after the chart is made, and the stubs below look them up at
  // each call, so the change holds from the next request on. `asked` keeps the requests in order.
  const world = { allowed: true, finviz: () => finvizDays(30), eodhd: eodhdDays, asked: [] as string[] };
  vi.stubGlobal('fetch', async (url: string) => {
    const site = url.includes('/eod/') ? 'eodhd' : 'finviz';
    world.asked.push(site);
    return world[site]();
  });
  vi.stubGlobal('chrome', {
    storage: { session: { get: async () => ({}) } },
    permissions: { contains: async () => world.allowed },
  });
  // Both functions work on this one object, so what a reader saves is there at its next read. It
  // belongs to a single `openChart`, which keeps one test's stored answers out of the next.
  const stored = {};
  const local = {
    get: async () => stored,
    set: async (values: object) => void Object.assign(stored, values),
  };
  // Made once for the chart and handed out again at each refresh, as the tests on repeated
  // refreshes need.
  const readers = {
    finviz: loadFinvizStockHistory,
    eodhd: createEodhdDailyChart(local as unknown as StorageArea, async () => eodhdKey),
  };

  const state = createLiveState('ibkr');
  state.contract = ibkrEquityAsset('IBKR.STK.AAPL');
  const series = state.series.get('1d')!;
  // Four days go in, today's among them. Today has not closed, so 3, 4 and 5 March remain and
  // seven of the ten places are left to the other sources.
  series.closed = closedIbkrChartBars(days(4, 1), { key: '1d' }, Date.now(), { equity: true });
  const context: ChartHistoryContext = {
    state: { market: state },
    alerts: silentAlerts,
    requestPanel() {},
    requestChart() {},
    rejectSession() {},
    again() {},
    chartFrame: () => '1d',
    chartBarCount: () => 10,
    ibkr: {},
    readRithmicMinutes: async () => [],
    stockDayReaders: () => readers,
  };
  const shown = () => chartBars(withFinvizDailyHistory(series, state.finvizDailyHistory!, 10), 10);
  const prices = () =>
    shown()
      .map(bar => bar.c)
      .join('');
  return { world, state, context, shown, prices, refresh: () => refreshFinvizDailyHistory(context, state) };
}

test('Finviz is read once the trader allows it, and its days stand before the broker’s', async () => {
  const { world, state, shown, prices, refresh } = openChart();
  world.allowed = false;
  await refresh();
  expect(state.finvizDailyHistory).toMatchObject({ permission: true, pending: false, bars: [] });
  expect(await allowFinvizDays(state, async () => false)).toBe(false);
  // A refresh after the refusal neither clears its message nor sends a request.
  await refresh();
  expect(state.finvizDailyHistory!.error).toBe('L’accès à Finviz reste désactivé.');
  expect(await allowFinvizDays(state, () => Promise.reject(new Error('no')))).toBe(false);
  expect(state.finvizDailyHistory!.error).toBe('Impossible d’autoriser Finviz dans ce navigateur.');
  expect(world.asked).toEqual([]);

  // The assignment does two things: it makes the stubbed browser report the permission from now
  // on, and its value, true, is the trader's answer.
  expect(await allowFinvizDays(state, async () => (world.allowed = true))).toBe(true);
  await refresh();
  // This second refresh finds the days already read, which is why one request is expected below.
  await refresh();
  expect(world.asked).toEqual(['finviz']);
  expect(prices()).toBe('2222222111');
  // Index 6 is the last bar before the broker's 3 March: Monday 2 March. Its date, given as
  // midnight UTC, must come out as the hours of the New York session.
  expect(shown()[6]).toMatchObject({
    time: newYorkTime('2026-03-02T09:30'),
    endTime: newYorkTime('2026-03-02T16:00'),
    fallbackSource: 'Finviz différé',
  });
});

// Six days of Finviz reach from 27 February to 6 March. The broker already has 3 to 5 March and
// today is open, so two of them count and EODHD gives the five before: 3333322111.
test.each([
  ['enough', () => finvizDays(30), '2222222111', undefined],
  ['too few', () => finvizDays(6), '3333322111', undefined],
  ['another stock', () => finvizDays(30, 'MSFT'), '3333333111', 'Historique Finviz inexploitable.'],
  ['no JSON', () => new Response('{"date":'), '3333333111', 'Historique Finviz inexploitable.'],
])('EODHD fills only what Finviz leaves: %s', async (_, finviz, expected, error) => {
  const { world, state, prices, refresh } = openChart('own-key');
  world.finviz = finviz;
  await refresh();
  expect([prices(), state.finvizDailyHistory!.error]).toEqual([expected, error]);
  // EODHD must be asked exactly when one of its days is expected, so an unneeded request fails the
  // test as well.
  expect(world.asked.includes('eodhd')).toBe(expected.includes('3'));
});

test.each([
  ['an answer is kept', eodhdDays],
  ['a refused key pauses it', () => new Response('', { status: 401 })],
  ['a spent quota pauses it', () => new Response('', { status: 402 })],
])('after a minute Finviz is tried again, but not EODHD: %s', async (_, eodhd) => {
  const { world, refresh } = openChart('own-key');
  Object.assign(world, { finviz: () => new Response('', { status: 500 }), eodhd });
  await refresh();
  // Within the same minute neither source is asked again, even though Finviz has just failed.
  await refresh();
  vi.setSystemTime(Date.now() + 61_000);
  await refresh();
  expect(world.asked).toEqual(['finviz', 'eodhd', 'finviz']);
});

// Before 27 February the raw close is 30 and the adjusted one 3, or 2.97 before the dividend of
// the 25th. Undoing the split gives 3 throughout; applying the dividend too would put 2.97 into
// the string.
test('a split leaves no gap between the days of EODHD, and a dividend changes none', async () => {
  const { world, prices, refresh } = openChart('own-key');
  const [split, dividend] = [Date.UTC(2026, 1, 27), Date.UTC(2026, 1, 25)];
  const rows = days(30, 3).map(({ time }) => {
    const close = time < split ? 30 : 3;
    const row = { date: dateText(time), open: close, high: close, low: close, close };
    return { ...row, adjusted_close: time < dividend ? 2.97 : 3 };
  });
  Object.assign(world, {
    finviz: () => new Response('', { status: 500 }),
    eodhd: () => Response.json(rows),
  });
  await refresh();
  expect(prices()).toBe('3333333111');
});

test('an answer for a market that was replaced changes nothing', async () => {
  const { state, context, refresh } = openChart();
  const reading = refresh();
  // The market is swapped while the reading is under way. The answer then arrives for a state that
  // is no longer the current one, whose bars must stay empty.
  context.state.market = createLiveState('ibkr');
  await reading;
  expect(state.finvizDailyHistory!.bars).toEqual([]);
});
