/*
 * Checks both countdown texts as plain functions of a time passed in: each market is built around
 * one forming bar, and bar times and openings are set relative to one fixed instant, so no clock
 * has to be faked.
 */
import { expect, test } from 'vitest';
import { createBarSeries, createLiveState } from '../../feeds/market-state';
import type { MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { chartCountdown, tradeTimer } from './countdowns';

const now = Date.parse('2026-03-05T10:00-05:00');
const market = (key: string, current: Partial<Bar>, more: object): MarketState =>
  ({
    ...createLiveState('zirivez'),
    series: new Map([[key, { ...createBarSeries(), current }]]),
    feedReady: true,
    ...more,
  }) as MarketState;

test('the chart counts its forming candle down', () => {
  const live = (more = {}) => chartCountdown(market('5m', { time: now - 60_000 }, more), '5m', now);
  expect(live()).toBe('04:00');
  expect(live({ feedReady: false })).toBe('—');
  const replay = (key: string, bar: Partial<Bar>) =>
    chartCountdown(market(key, bar, { replayTime: now }), key, now);
  // A second candle counts from its start plus its length: -4.2 + 5 leaves 0.8 s, rounded up to 1.
  // After 9 s the result would be -4, which is held at 0.
  expect(replay('5s', { time: now - 4200 })).toBe('1 s');
  expect(replay('5s', { time: now - 9000 })).toBe('0 s');
  expect(replay('1w', { time: 0, endTime: Date.parse('2026-03-06T17:00-05:00') })).toContain('2026-03-06');
  expect(chartCountdown(undefined, '5m', now)).toBe('—');
});

test('the trade timer tells the time left only where the account limits it', () => {
  const openedAt = now - 3_661_900;
  expect(tradeTimer({ openedAt }, now)).toBe('1 h 1 min 1 s');
  // Elapsed time rounds down and remaining time rounds up: 59,100 ms are left, shown as 1 min 0 s.
  expect(tradeTimer({ openedAt, duration: 3_721_000 }, now)).toBe('1 h 1 min 1 s · reste 1 min 0 s');
  expect(tradeTimer({ openedAt, duration: 60_000 }, now)).toBe('1 h 1 min 1 s · reste 0 s');
  expect(tradeTimer({ openedAt, duration: 3_721_000, broker: 'IBKR' }, now)).toBe('≈ 1 h 1 min 1 s');
});
