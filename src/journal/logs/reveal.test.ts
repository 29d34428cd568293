/*
 * Checks when revealing a span of a log moves the chart, leaves it alone or first asks for older
 * bars. `reveal` gives true once there is nothing left to wait for and false while bars are
 * loading. The focus object is kept between calls, and that is how a repeated call knows of a
 * running request.
 */
import { expect, test, vi } from 'vitest';
import { createNavigation } from '../../chart/history/navigation';
import { createLiveState } from '../../feeds/market-state';
import { minute } from '../../market-time/time/clock';
import { type LogFocus, revealLogWindow } from './reveal';

const unit = { key: '1m', label: '1 min', minutes: 1 };
/**
 * One bar a minute from 100 to 199; with 20 bars on screen and now at 200, the chart shows about
 * the last 20 minutes.
 */
const closed = Array.from({ length: 100 }, (_, index) => ({
  time: (index + 100) * minute,
  o: 1,
  h: 1,
  l: 1,
  c: 1,
}));

function show(feed: 'zirivez' | 'ibkr', [from, to]: readonly [number, number]) {
  const navigation = createNavigation(() => {});
  // The request always fails, so the tests also show that a refusal doesn't lead to endless
  // attempts.
  const extend = vi.fn(() => Promise.reject(new Error('refused')));
  const requestChart = vi.fn();
  const focus: LogFocus = {};
  const moment = {
    unitKey: '1m',
    unit,
    market: createLiveState(feed),
    now: 200 * minute,
    live: true,
    barCount: 20,
    source: { closed, revision: 0 },
    cutoff: 200 * minute,
  };
  const span = { start: from * minute, end: to * minute };
  const reveal = () =>
    revealLogWindow(focus, span, moment, {
      navigation,
      relay: () => ({ extend, bars: () => [] }),
      requestChart,
    });
  // Undefined means that no end was set for the chart, so it hasn't been moved.
  const place = () => navigation.chartEndTime && navigation.chartEndTime / minute;
  return { reveal, place, focus, extend, requestChart };
}

test('the chart moves only to what it doesn’t show', () => {
  // Minute 160.5 lies in the bar that begins at 160, so the chart ends there. A span up to 199.5
  // reaches the newest bar and needs no move; 20 to 30 is older than all bars, and this feed has
  // nothing to wait for.
  const cases = [
    { span: [185, 190], place: undefined },
    { span: [150, 160.5], place: 160 },
    { span: [150, 199.5], place: undefined },
    { span: [20, 30], place: undefined },
  ] as const;
  for (const { span, place: expected } of cases) {
    const { reveal, place } = show('zirivez', span);
    expect([reveal(), place()]).toEqual([true, expected]);
  }
});

test('older bars of a relay feed are asked for once', async () => {
  const { reveal, focus, extend, requestChart } = show('ibkr', [20, 20]);
  // The second call finds the request still running and doesn't send another.
  expect([reveal(), reveal(), focus.loading]).toEqual([false, false, true]);
  await vi.waitFor(() => expect(requestChart).toHaveBeenCalled());
  // After the refusal the chart is requested again, and `reveal` then settles for the bars it has,
  // still with a single request.
  expect([reveal(), extend.mock.calls.length]).toEqual([true, 1]);
});
