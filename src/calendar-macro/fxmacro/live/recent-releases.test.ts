/*
 * Checks which events count as recent and that the signature stays the same for equal input but
 * changes with a corrected value.
 */
import { expect, test } from 'vitest';
import type { FxScheduledEvent } from './calendar-records';
import { recentReleases } from './recent-releases';

const now = Date.parse('2026-03-06T14:00:00Z');
const event = (change: Partial<FxScheduledEvent>) =>
  ({ id: 'a', indicator: 'gdp', time: now - 60_000, actual: 1, knownAt: now, ...change }) as FxScheduledEvent;

test('a correction is news, a value older than half an hour is not', () => {
  const first = recentReleases([event({}), event({ id: 'b', actual: undefined })], now)!;
  expect(first.indicators).toEqual(['gdp']);
  expect(recentReleases([event({})], now)).toEqual(first);
  expect(recentReleases([event({ actual: 2 })], now)!.signature).not.toBe(first.signature);
  // The first event is 1 ms past the half hour, which itself still counts; the second is recent
  // but cancelled, so nothing remains.
  expect(recentReleases([event({ time: now - 1_800_001 }), event({ cancelled: true })], now)).toBeUndefined();
});
