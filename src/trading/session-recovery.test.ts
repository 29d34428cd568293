/*
 * Runs the session recovery under fake timers, with mocked requests and a stored session kept in a
 * plain object. The `connected` mock calls `watch`, as the recovery requires, so a renewed session
 * is followed in its turn. The tests move the clock to just before or past a due time and then
 * check which callbacks were told.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { minute } from '../market-time/time/clock';
import { createZirivezSessionRecovery, type SessionRecoveryOptions } from './session-recovery';
import type { ZirivezSession } from './types';

const start = Date.parse('2026-03-06T14:25:00Z');
const failure = (status: number) => Object.assign(new Error(`HTTP ${status}`), { status });

// The recovery picks up `Date.now` and `setTimeout` when it is created, so the fake ones must be
// in place before `setUp` runs.
beforeEach(() => {
  vi.useFakeTimers({ now: start });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Two windows over one stored session when `shared` is given. */
function setUp(more: Partial<SessionRecoveryOptions> = {}, shared: { session?: ZirivezSession } = {}) {
  const options = {
    storedSession: async () => shared.session,
    allowReconnect: async () => true,
    credentials: async () => ({ userName: 'a', apiKey: 'k', rememberKey: true, autoConnect: true }),
    validate: vi.fn<SessionRecoveryOptions['validate']>(async () => 'exchanged'),
    signIn: vi.fn<SessionRecoveryOptions['signIn']>(async () => 'signed in'),
    persist: async (session: ZirivezSession) => void (shared.session = session),
    connected: vi.fn((session: ZirivezSession) => recovery.watch(session)),
    unavailable: vi.fn(),
    retrying: vi.fn(),
    activity: vi.fn(),
  };
  // `Object.assign` changes `options` itself, so a test that reads `options.validate` gets its own
  // override.
  const recovery = createZirivezSessionRecovery(Object.assign(options, more));
  return { recovery, options };
}
const watchFor = (left: number) => ({ token: 'old', expiresAt: Date.now() + left });

// The lead is a fifth of the time left, but at least 1 s and at most 5 minutes: 10 minutes give 2,
// and 3000 ms give 1000. With 500 ms left the wait would be -500 ms, which is raised to 0.
test.each([
  [10 * minute, 8 * minute],
  [24 * 60 * minute, (24 * 60 - 5) * minute],
  [3000, 2000],
  [500, 0],
])('a session with %i ms left is renewed after %i ms', async (left, delay) => {
  const { recovery, options } = setUp();
  recovery.watch(watchFor(left));
  if (delay) await vi.advanceTimersByTimeAsync(delay - 1);
  expect(options.validate).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(options.connected).toHaveBeenCalledWith({ token: 'exchanged', expiresAt: expect.any(Number) });
  expect(options.activity.mock.calls).toEqual([[true], [false]]);
  expect(options.unavailable).not.toHaveBeenCalled();
});

test('a session is renewed ahead of its end also where the computer has slept', async () => {
  const { recovery, options } = setUp();
  recovery.watch(watchFor(24 * 60 * minute));
  await vi.advanceTimersByTimeAsync(13 * 60 * minute);
  // Renewal is due after 23 h 55. The timers run 13 h, the clock jumps 8 h, and 2 h 56 more make
  // 23 h 56. One long timer would fire hours after the expiry; the check against the clock at
  // least once a minute catches the jump.
  vi.setSystemTime(Date.now() + 8 * 60 * minute);
  await vi.advanceTimersByTimeAsync((3 * 60 - 4) * minute);
  expect(options.connected).toHaveBeenCalledTimes(1);
  expect(options.unavailable).not.toHaveBeenCalled();
});

test('an exchange that brings nothing new leads to a sign-in', async () => {
  const token = `a.${btoa(JSON.stringify({ exp: start / 1000 + 60 }))}.c`;
  for (const validate of [async () => token, () => Promise.reject(failure(401))]) {
    // The first pass leaves the clock 1 ms short of the expiry, so the second needs it set back.
    vi.setSystemTime(start);
    const { recovery, options } = setUp({ validate });
    recovery.watch({ token, expiresAt: start + minute });
    await vi.advanceTimersByTimeAsync(minute - 1);
    expect(options.connected.mock.calls[0][0].token).toBe('signed in');
  }
});

test('without permission no request is made and the session ends once, at its expiry', async () => {
  const { recovery, options } = setUp({ allowReconnect: async () => false });
  recovery.watch(watchFor(10 * minute));
  await vi.advanceTimersByTimeAsync(10 * minute - 1);
  expect(options.unavailable).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(minute);
  expect(options.unavailable.mock.calls).toEqual([['old']]);
  expect(options.validate).not.toHaveBeenCalled();
});

test('passing failures are retried with growing pauses, a refusal is not', async () => {
  const signIn = vi
    .fn<SessionRecoveryOptions['signIn']>()
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockRejectedValueOnce(failure(503))
    .mockRejectedValueOnce(failure(429))
    .mockRejectedValueOnce(failure(429))
    .mockRejectedValue(failure(403));
  const { recovery, options } = setUp({ signIn });
  await recovery.resume();
  await vi.advanceTimersByTimeAsync(10 * minute);
  // The pause doubles from 2 s to 4 s. The first 429 lifts the next 8 s to 30 s, and doubling that
  // gives the minute, which is also the maximum. The 403 won't pass by itself, so it is reported
  // without a delay.
  expect(options.retrying.mock.calls.map(([, delay]) => delay)).toEqual([
    2000,
    4000,
    30_000,
    minute,
    undefined,
  ]);
  expect(signIn).toHaveBeenCalledTimes(5);
  expect(options.activity).toHaveBeenLastCalledWith(false);
});

test('a refused token is replaced at once, but a service that refuses each new one is asked ever less often', async () => {
  const { recovery, options } = setUp({ validate: () => Promise.reject(failure(401)) });
  let count = 0;
  options.signIn.mockImplementation(async () => `token ${++count}`);
  options.connected.mockImplementation(session => {
    recovery.watch(session);
    void Promise.resolve().then(() => recovery.reject(session.token));
  });
  recovery.watch(watchFor(60 * minute));
  void recovery.reject('older');
  expect(options.unavailable).not.toHaveBeenCalled();
  void recovery.reject('old');
  expect(options.unavailable).toHaveBeenCalledWith('old');
  await vi.advanceTimersByTimeAsync(1000);
  // The first two sign-ins follow at once. From the second refusal on, the pause since the last
  // renewal is 8, 16, 32 and then at most 60 s, so tokens 3 to 5 come at about 8, 24 and 56 s.
  expect(count).toBe(2);
  await vi.advanceTimersByTimeAsync(minute);
  expect(count).toBe(5);
  await vi.advanceTimersByTimeAsync(5 * minute);
  expect(count).toBe(10);
});

test('two windows that renew together make one request', async () => {
  const shared = { session: watchFor(10 * minute) };
  const first = setUp({}, shared);
  const second = setUp({}, shared);
  first.recovery.watch(shared.session);
  second.recovery.watch(shared.session);
  // Both renewals fall due at 8 minutes. The second window gets its turn after the first has
  // persisted, finds a stored token other than its own and adopts it without a request.
  await vi.advanceTimersByTimeAsync(9 * minute);
  const requests = [first, second].map(({ options }) => options.validate.mock.calls.length);
  expect(requests).toEqual([1, 0]);
  expect(second.options.connected.mock.calls[0][0].token).toBe('exchanged');
});

test('a stop cancels the request, and its late answer changes nothing', async () => {
  let answer = (_: string) => {};
  const { recovery, options } = setUp();
  options.signIn.mockImplementation(
    () =>
      new Promise(resolve => {
        answer = resolve;
      }),
  );
  void recovery.resume();
  await vi.advanceTimersByTimeAsync(0);
  recovery.stop();
  expect(options.signIn.mock.calls[0][1].aborted).toBe(true);
  // This mock ignores the abort signal, so the answer does arrive; the raised generation is what
  // drops it.
  answer('late');
  await vi.advanceTimersByTimeAsync(minute);
  expect(options.connected).not.toHaveBeenCalled();
});
