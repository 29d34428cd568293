/*
 * Vitest cases that send trades and prices through a road from `createTradeRoad`, then check the
 * last price, the bars and the alerts. `setUp` builds a fresh state and road for each test, so
 * nothing carries over, not even the clock lead that a road keeps between trades. The faked clock
 * stands still until a test moves it with `vi.setSystemTime`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hour, minute } from '../market-time/time/clock';
import { silentAlerts } from './alert-sink';
import { createLiveState } from './market-state';
import type { VolumeCapture } from './order-flow/volume-capture';
import { createTradeRoad, type TradeRoadContext } from './tick-road';
import type { AlertSink } from './types';

/** 10:02 in New York. */
const now = Date.UTC(2026, 2, 6, 15, 2);

beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => void vi.useRealTimers());

/** A market with forming bars around 100, and the road that leads to it. */
function setUp(alerts: Partial<AlertSink> = {}) {
  const state = createLiveState('zirivez');
  state.contract = { id: 'C', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  for (const [key, time] of [
    ['1m', now],
    ['5m', now - 2 * minute],
    ['4h', now - 2 * hour - 2 * minute],
  ] as const) {
    const series = state.series.get(key)!;
    series.closed = [{ time: time - 4 * hour, o: 100, h: 101, l: 99, c: 100, v: 9 }];
    series.current = { time, o: 100, h: 101, l: 99, c: 100, v: 10 };
    // Trades dated up to this moment may still widen a bar but add nothing to its `v`.
    series.volumeCutoff = now - 1000;
  }
  const context: TradeRoadContext = {
    alerts: { ...silentAlerts, ...alerts },
    state: { token: 't', market: state },
    observeLocalLevels() {},
    checkLimits() {},
    requestPanel() {},
    requestChart: vi.fn(),
  };
  const volume = { scheduleVolumeSave() {}, backfillDomVolume() {} } as unknown as VolumeCapture;
  const road = createTradeRoad(context, volume);
  const trade = (price: number, time = Date.now()) => {
    // `toISOString` throws on an invalid date, so a NaN time is sent as text that `Date.parse`
    // can't read.
    const timestamp = Number.isNaN(time) ? 'soon' : new Date(time).toISOString();
    road.trackTrade(state, { timestamp, price, volume: 1, type: 0 });
  };
  const bar = (key: string) => state.series.get(key)!.current;
  return { state, context, trade, bar, ...road };
}

test('a trade of two hours ago widens the bars that hold it, and moves neither price nor close', () => {
  const { state, trade, bar } = setUp();
  trade(100.5, now + 10);
  // At 13:02 UTC this falls in the four-hour bar begun at 13:00, but before the five-minute bar of
  // 15:00. It is also older than the volume cutoff, so `v` ends at 10 + 1 = 11.
  trade(103, now - 2 * hour);
  trade(Number.NaN);
  trade(99, Number.NaN);
  expect(state.last).toEqual({ price: 100.5, time: now });
  expect(state.timeSales.version).toBe(2);
  expect(bar('4h')).toMatchObject({ h: 103, hTime: now - 2 * hour, c: 100.5, v: 11 });
  expect(bar('5m')).toMatchObject({ h: 101, c: 100.5 });
});

test('a trade beyond its bar waits for the next one, and a hundred trades make a bar', () => {
  const { state, trade, bar } = setUp();
  for (let i = 0; i < 101; i++) trade(100 + (i % 4) / 4, now + i);
  const ticks = state.series.get('tick')!;
  expect([ticks.closed.length, ticks.closed[0].v, ticks.current?.v]).toEqual([1, 100, 1]);
  // At 15:06 the five-minute bar, which ended at 15:05, keeps its volume of 10 + 101 = 111. The
  // four-hour bar still runs and reaches 112.
  vi.setSystemTime(now + 4 * minute);
  trade(102);
  expect(bar('5m')).toMatchObject({ h: 101, v: 111 });
  expect(state.series.get('5m')!.nextTrades).toEqual([{ time: now + 4 * minute, price: 102, volume: 1 }]);
  expect(bar('4h')).toMatchObject({ h: 102, v: 112 });
});

test('a failing alert costs the bars no trade, and alerts see the bars as they were before it', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const seen: [string, string][] = [];
  const { trade, bar, context } = setUp({
    fibonacci() {
      throw new Error('broken rule');
    },
    record: (_state, scope, name) => void seen.push([scope, name]),
  });
  trade(101.25);
  // High and close are both 101.25 by now, so the same price raises no second event.
  trade(101.25, now + 1);
  expect(bar('1m')).toMatchObject({ h: 101.25, c: 101.25, v: 12 });
  expect(seen.filter(([scope]) => scope === '1 min')).toEqual([
    ['1 min', 'Nouveau high'],
    ['1 min', 'Open ↑'],
  ]);
  expect(context.requestChart).toHaveBeenCalledTimes(2);
});

test('a price dated ahead never freezes the market, and an undated one gives way to any dated one', () => {
  const { state, updateLast } = setUp();
  // An hour exceeds the five seconds of allowed lead: the price is taken as of now, but sets no
  // execution mark.
  updateLast(state, 100, now + hour, true);
  expect([state.last, state.executionMark]).toEqual([{ price: 100, time: now }, undefined]);
  // The clock of this computer is a little slow.
  updateLast(state, 101, now + 800, true);
  expect(state.executionMark).toEqual({ price: 101, time: now });
  updateLast(state, 102);
  expect([state.last?.price, state.executionMark?.price]).toEqual([102, 101]);
  // Two seconds old, it still replaces the undated 102, while the mark stays at 101, whose time is
  // later.
  updateLast(state, 103, now - 2000, true);
  expect([state.last?.price, state.executionMark?.price]).toEqual([103, 101]);
  updateLast(state, 104, now - 3000);
  expect(state.last?.price).toBe(103);
});

test('under a slow clock the mark of prices goes on with the trades', () => {
  const { state, trade } = setUp();
  for (let second = 0; second < 20; second++) {
    // The first trade is 8 s ahead, more than the 5 s allowed, so it counts as of now but raises
    // the lead to 5 s. The next may be 10 s ahead and keeps its date. Marks are capped at the
    // clock, hence `now + 19_000` for the last.
    trade(100 + second / 4, Date.now() + 8000);
    vi.setSystemTime(Date.now() + 1000);
  }
  expect(state.executionMark).toEqual({ price: 104.75, time: now + 19_000 });
});

test('trades dated an hour ahead hold up neither the bars nor the alerts after them', () => {
  const times: number[] = [];
  const { state, trade, bar } = setUp({ fibonacci: (_state, _price, time) => void times.push(time) });
  trade(100.25);
  trade(100.5, now + hour);
  trade(100.75, now + hour);
  trade(101, now + 20);
  expect(times).toEqual([now, now, now, now + 20]);
  expect(bar('4h')?.c).toBe(101);
  expect(state.series.get('5s')!.current).toMatchObject({ c: 101, v: 4 });
});

test('before the minutes are known no day begins, so that no old price passes for a new extreme', () => {
  const scopes: string[] = [];
  const { state, trade, bar } = setUp({ record: (_state, scope) => void scopes.push(scope) });
  const minutes = state.series.get('1m')!;
  const { closed, current } = minutes;
  Object.assign(minutes, { closed: [], current: undefined });
  trade(90);
  trade(89);
  expect(bar('1d')).toBeUndefined();
  expect(scopes).not.toContain('1 j');
  Object.assign(minutes, { closed, current });
  // The day is now seeded from the restored minutes, which range from 99 to 101, and this trade
  // lowers it to 90. The earlier 89 never entered those minutes.
  trade(90);
  expect(bar('1d')).toMatchObject({ o: 100, h: 101, l: 90, c: 90 });
});
