/*
 * Checks the timing rules of `createPass`: a burst is merged, a request from inside a run
 * survives, and preparations come before a requested run but not before an immediate one. Fake
 * timers move the clock by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPass } from './pass';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a burst of requests gives one run, 250 ms after the first', () => {
  const run = vi.fn();
  const pass = createPass(run, 250);
  // The requests fall at 0, 20, up to 180 ms, and the loop leaves the clock at 200. Another 49 ms
  // makes 249, still too early; 1 more reaches 250.
  for (let i = 0; i < 10; i++) {
    pass.request();
    vi.advanceTimersByTime(20);
  }
  vi.advanceTimersByTime(49);
  expect(run).toHaveBeenCalledTimes(0);
  vi.advanceTimersByTime(1);
  expect(run).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1000);
  expect(run).toHaveBeenCalledTimes(1);
});

test('a request made during a run is not lost', () => {
  // The mock records a call before its body runs, so the length is 1 during the first run and only
  // that run makes a request.
  const run = vi.fn(() => void (run.mock.calls.length === 1 && pass.request()));
  const pass = createPass(run, 250);
  pass.runNow();
  vi.advanceTimersByTime(250);
  expect(run).toHaveBeenCalledTimes(2);
});

test('each preparation has a task of its own before the one run, and a run at once waits for none', () => {
  const done: string[] = [];
  let left = 2;
  const pass = createPass(
    () => done.push('run'),
    250,
    () => left-- > 0 && done.push('prepare') > 0,
  );
  pass.request();
  vi.advanceTimersToNextTimer();
  expect(done).toEqual(['prepare']);
  // A preparation is already scheduled, so this request adds nothing: still one run at the end.
  pass.request();
  vi.runAllTimers();
  expect(done).toEqual(['prepare', 'prepare', 'run']);

  left = 2;
  pass.request();
  vi.advanceTimersToNextTimer();
  pass.runNow();
  vi.runAllTimers();
  expect(done.slice(3)).toEqual(['prepare', 'run']);
});
