/*
 * Drives the price alert checks with hand-made bars and prices, and compares the alerts they
 * record with the expected names. Every test shares a sink that writes scope and name into one
 * list, which is emptied at each look, so an expectation covers only what came since the previous
 * one. The checks remember earlier readings on the market state, so the order of calls within a
 * test matters, and the state is made anew before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import type { BracketPlan } from '../market-time/levels/price-levels';
import { calendarDay as day, globexBounds, minute } from '../market-time/time/clock';
import type { Bar } from '../market-time/types';
import { silentAlerts } from './alert-sink';
import { updateClosedIndicators } from './closed-indicators';
import { createLiveState } from './market-state';
import {
  checkAverageCrossings,
  checkPerfectSmaAlert,
  checkTargetAlerts,
  trackAggregateDayAlerts,
  trackRollingAlerts,
} from './price-alerts';
import type { AlertSink, LiveMarketState } from './types';

/** Friday 10:30 in New York. */
const now = Date.UTC(2026, 2, 6, 15, 30);

let state: LiveMarketState;
/** Scope and name of each alert recorded since the last look. */
let told: string[];
const alerts: AlertSink = {
  ...silentAlerts,
  record: (_state, scope, name) => void told.push(`${scope}: ${name}`),
  // Every type but this one counts as chosen, so the rolling test can show that an unchosen type
  // stays silent.
  isEnabled: (_scope, type) => type !== 'Open ↓',
};
const news = () => told.splice(0);

beforeEach(() => {
  told = [];
  state = createLiveState('zirivez');
  // The id must equal the plan's `contractId` below, or the target check returns before comparing
  // any price.
  state.contract = { id: 'C', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
});

/**
 * The last bar starts one width before `now`, so all of them have ended by then.
 */
const bars = (closes: number[], width = minute): Bar[] =>
  closes.map((c, i) => ({ time: now - (closes.length - i) * width, o: c, h: c + 1, l: c - 1, c, v: 1 }));

test('averages that cross are told once, from the second reading on', () => {
  const series = state.series.get('1m')!;
  const close = (closes: number[]) => {
    series.closed = bars(closes);
    updateClosedIndicators(alerts, state, series, '1 min', now);
    return news();
  };
  const falling = Array.from({ length: 60 }, (_, i) => 200 - i);
  expect(close(falling)).toEqual([]);
  // The two added closes lift SMA 10 from 145.5 to 154.6 but SMA 20 only from 150.5 to 154.05,
  // which puts the shorter one on top.
  expect(close([...falling, 190, 200])).toEqual(['1 min: SMA 10 vs 20 · Bull', '1 min: EMA 10 vs 20 · Bull']);
  expect(close([...falling, 190, 200, 201])).toEqual([]);
  // Averages that merely meet have not crossed, but those that part again have.
  const flat = Array.from({ length: 60 }, () => 100);
  // Makes both averages 100 as the reading to compare with; the close of 99 then gives 99.9
  // against 99.95.
  close(flat);
  expect(close([...flat, 99])).toContain('1 min: SMA 10 vs 20 · Bear');
});

test('a price that leaves an average crosses it, and the perfect order is told when it comes', () => {
  const series = state.series.get('5m')!;
  series.closed = bars(Array.from({ length: 220 }, (_, i) => 100 + i));
  updateClosedIndicators(alerts, state, series, '5 min', now);
  const sma10 = series.smas![0]!.value;
  // Closes of 310 to 319 put SMA 10 at 314.5, and on so steady a climb EMA 10 settles there too,
  // so one step leaves both.
  checkAverageCrossings(alerts, state, sma10, sma10 + 0.25, now);
  expect(news()).toEqual(['5 min: SMA 10 ↑', '5 min: Prix / EMA 10 ↑']);
  checkAverageCrossings(alerts, state, sma10 + 0.25, sma10, now);
  expect(news().filter(name => name.includes('SMA'))).toEqual([]);

  for (const [price, expected] of [
    // As the market was loaded.
    [sma10 + 1, []],
    [sma10 - 1, []],
    [sma10 + 1, ['5 min: Perfect Strong Up Trend']],
    [sma10 + 2, []],
  ] as const) {
    // The check takes its price from `state.last`. The step below the average clears the
    // remembered label, without which the return above it would be no news.
    state.last = { price, time: now };
    checkPerfectSmaAlert(alerts, state, series, '5 min', now);
    expect(news()).toEqual(expected);
  }
});

test.each([
  ['long', 100, [99.75, 100, 99, 101], ['TP/SL: TP1 atteint']],
  ['short', 100, [100.25, 100, 101, 99], ['TP/SL: TP1 atteint']],
])('the target of a %s plan is told once', (side, level, prices, expected) => {
  const levels: BracketPlan['levels'] = [{ tag: 'TP1', unit: 'price', value: level }];
  const plan = { contractId: 'C', side, entry: 2 * level, contracts: 1, levels };
  const targets = { plan, enabled: true, reached: new Set<string>() };
  // Each price is paired with the one before it: the long plan reaches 100 from 99.75, and the
  // later move from 99 to 101 is silent because TP1 is already in `reached`.
  prices.slice(1).forEach((price, i) => {
    checkTargetAlerts(alerts, targets, state, prices[i], price, now);
  });
  expect(news()).toEqual(expected);
});

/** Three closed days between 95 and 105 and a forming one that opened at 100. */
function fillDays() {
  const daily = state.series.get('1d')!;
  const { start, end } = globexBounds(now);
  daily.closed = [4, 3, 2, 1].map(ago => ({ time: start - ago * day, o: 98, h: 105, l: 95, c: 100, v: 1 }));
  daily.current = { time: start, endTime: end, o: 100, h: 102, l: 99, c: 101, v: 1 };
  return daily;
}

test('a trade is compared with the last days, unless they are not known yet', () => {
  const daily = fillDays();
  trackAggregateDayAlerts(alerts, state, 105.25, now);
  expect(news()).toContain('2 J continu: Nouveau high');
  // The previous price is the forming bar's close, also 101, so nothing is crossed.
  trackAggregateDayAlerts(alerts, state, 101, now);
  expect(news()).toEqual([]);
  daily.closed = [];
  trackAggregateDayAlerts(alerts, state, 105.25, now);
  expect(news()).toEqual([]);
});

test('a window of minutes tells a new extreme once, and only what the trader chose', () => {
  const minutes = state.series.get('1m')!;
  minutes.sessionMinutes = bars(Array.from({ length: 40 }, () => 100));
  const trade = (price: number, time: number) => {
    trackRollingAlerts(alerts, state, price, time);
    return news();
  };
  // The first trade has no earlier sample to compare with; it only raises the window's high from
  // 101 to 105.
  expect(trade(105, now + 1)).toEqual([]);
  expect(trade(106, now + 2)).toEqual(['30 min continu: Nouveau high']);
  expect(trade(106, now + 3)).toEqual([]);
  // A higher price, but its time is before the last sample's, so it is skipped.
  expect(trade(107, now)).toEqual([]);
  // "Open ↓" is not chosen.
  expect(trade(99.5, now + 4).filter(name => name.includes('Open'))).toEqual([]);
});
