/*
 * Runs feeds over a memory storage area under fake timers and checks when they load, what they
 * keep and which state they report. A helper mounts a feed whose loader numbers its results, so a
 * value tells which load brought it. Two feeds given the same storage behave like two windows.
 * Where a wait matters, the clock is moved to just before and just past the moment a load is due.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hour } from '../../market-time/time/clock';
import { ServiceError } from '../../shell/net/service-error';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { type FeedSnapshot, type FinvizFeedOptions, mountFinvizFeed } from './feed';

interface Reading extends FeedSnapshot {
  value: number;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** One window's feed with all that it said. */
function openFeed(storage = createMemoryArea(), options: Partial<FinvizFeedOptions<Reading>> = {}) {
  let value = 0;
  const load = vi.fn(async (): Promise<Reading> => ({ fetchedAt: Date.now(), value: ++value }));
  const states: string[] = [];
  const feed = mountFinvizFeed<Reading>({
    cacheKey: 'feed',
    interval: hour,
    storage,
    load,
    // An empty storage yields undefined here, which fails the check and so counts as no snapshot.
    validate: (found): found is Reading => Number.isFinite((found as Reading | undefined)?.value),
    checkPermission: async () => true,
    onSnapshot: () => {},
    onState: state => states.push(state),
    ...options,
  });
  return { feed, load, states };
}

const settle = () => vi.advanceTimersByTimeAsync(10);

test('one window loads for all, once an interval', async () => {
  const storage = createMemoryArea();
  const windows = [openFeed(storage), openFeed(storage)];
  await settle();
  for (const { feed } of windows) feed.setAccess('access');
  await settle();
  const loads = () => windows.map(({ load }) => load.mock.calls.length).reduce((a, b) => a + b);
  expect(loads()).toBe(1);
  expect(windows.map(({ feed }) => feed.snapshot()?.value)).toEqual([1, 1]);
  await vi.advanceTimersByTimeAsync(hour - 1000);
  expect(loads()).toBe(1);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(loads()).toBe(2);

  // Clearing also disables this window, so the third load can't be its own.
  await windows[0].feed.clear();
  await settle();
  // The other one lost its snapshot, too, and still wants one.
  expect(loads()).toBe(3);
});

test('a fresh stored snapshot is taken over, and the trader can ask for a newer one', async () => {
  const { feed, load, states } = openFeed(createMemoryArea({ feed: { fetchedAt: Date.now(), value: 7 } }));
  feed.setAccess('access');
  await settle();
  expect(feed.snapshot()?.value).toBe(7);
  expect(load).not.toHaveBeenCalled();
  await feed.refreshNow();
  expect(feed.snapshot()?.value).toBe(1);
  expect(states.at(-1)).toBe('available');
});

// A row gives the error, the state it leads to and the wait in ms. A quota wait is at least 5 s,
// so 2 gives 5000 and 30 gives 30,000; missing rights wait the longer of the interval and 15
// minutes; another failure waits one interval, here 90,000.
test.each([
  [new ServiceError('quota', '', { retryAfter: 2 }), 'quota', 5000],
  [new ServiceError('quota', '', { retryAfter: 30 }), 'quota', 30_000],
  [new ServiceError('rights', ''), 'rights', 15 * 60_000],
  [new ServiceError('network', ''), 'unavailable', 90_000],
])('after a failure the old data stay and the next try comes in time: %#', async (error, state, wait) => {
  // An hour is more than the 90 s interval, so the stored snapshot is stale and a load starts at
  // once.
  const stored = { feed: { fetchedAt: Date.now() - hour, value: 7 } };
  const load = vi.fn(() => Promise.reject(error));
  const { feed, states } = openFeed(createMemoryArea(stored), { load, interval: 90_000 });
  await settle();
  feed.setAccess('access');
  await settle();
  expect(states.at(-1)).toBe(state);
  expect(feed.snapshot()?.value).toBe(7);
  await vi.advanceTimersByTimeAsync(wait - 100);
  expect(load).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(200);
  expect(load).toHaveBeenCalledTimes(2);
});

test('a refused permission loads nothing, and another access starts at once', async () => {
  let allowed = false;
  const { feed, load, states } = openFeed(undefined, { checkPermission: async () => allowed });
  await settle();
  feed.setAccess('access');
  await settle();
  expect(states.at(-1)).toBe('permission');
  allowed = true;
  // The refusal put the next try an hour ahead; a changed access resets that wait.
  feed.setAccess('other');
  await settle();
  expect(load).toHaveBeenCalledTimes(1);
});

test('what a load still brings after its feed was cleared is dropped', async () => {
  let finish = (_: Reading) => {};
  // This loader ignores its abort signal, so its answer arrives even after the clearing and the
  // feed itself must drop it.
  const load = () => new Promise<Reading>(resolve => (finish = resolve));
  const { feed } = openFeed(undefined, { load });
  await settle();
  feed.setAccess('access');
  // The load must have started by now, or finish would still be the empty function.
  await settle();
  await feed.clear();
  finish({ fetchedAt: Date.now(), value: 1 });
  await settle();
  expect(feed.snapshot()).toBeUndefined();
});

test('a feed sleeps until it may load', async () => {
  const opening = Date.now() + 4 * hour;
  const { feed, load } = openFeed(undefined, { nextPollAt: time => Math.max(time, opening) });
  await settle();
  feed.setAccess('access');
  // Before the opening even an explicit refresh just sets the timer anew.
  await feed.refreshNow();
  await vi.advanceTimersByTimeAsync(4 * hour - 1000);
  expect(load).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(load).toHaveBeenCalledTimes(1);
});
