/*
 * Runs the queue on fake timers with a `run` that succeeds, fails or is interrupted, and checks
 * what still waits and why. Each test opens its own queue over the same three symbols, one that
 * nobody looks at, so steps happen only after a request in the background.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ServiceError } from '../../shell/net/service-error';
import { createFundamentalsQueue, type StepResult } from './queue';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const symbols = ['A', 'B', 'C'];

function openQueue(run: (pending: readonly string[], signal: AbortSignal) => Promise<StepResult>) {
  const queue = createFundamentalsQueue({
    symbols,
    loaded: () => 0,
    active: () => false,
    changed: () => {},
    run: vi.fn(run),
  });
  return queue;
}

test('companies are loaded one after another, also unseen', async () => {
  const asked: string[] = [];
  const queue = openQueue(async ([symbol]) => {
    asked.push(symbol);
    return { done: [symbol] };
  });
  queue.request(symbols);
  await queue.wake();
  expect(asked).toEqual([]);
  // Adds no company, but lets those that already wait load in the background.
  queue.request([], true);
  await queue.wake();
  // The first company was asked for at once, the other two follow a second apart. With nothing
  // left, no timer may remain.
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toEqual(symbols);
  expect(vi.getTimerCount()).toBe(0);
});

// A first network failure waits 2000 × 2⁰ ms, a quota its 30 seconds, or an hour when it names no
// time.
test.each([
  [new Error('x'), 'network', 2000],
  [new ServiceError('quota', 'Quota.', { retryAfter: 30 }), 'quota', 30_000],
  [new ServiceError('quota', 'Quota.'), 'quota', 3_600_000],
])('a failure waits and tries again: %#', async (error, reason, wait) => {
  let fails = true;
  const queue = openQueue(async pending => {
    if (fails) throw error;
    return { done: pending };
  });
  queue.request(symbols, true);
  await queue.wake();
  expect(queue.status()).toMatchObject({ reason, pending: 3, retryAt: Date.now() + wait });
  fails = false;
  // The queue still ticks every second, but a step before `retryAt` returns without asking.
  await vi.advanceTimersByTimeAsync(wait - 100);
  expect(queue.status().pending).toBe(3);
  await vi.advanceTimersByTimeAsync(2000);
  expect(queue.status()).toMatchObject({ reason: '', pending: 0 });
});

test('missing rights wait for the trader, and his pause drops the step under way', async () => {
  let refuse = true;
  const queue = openQueue(async (pending, signal) => {
    if (refuse) throw new ServiceError('rights', 'Clé refusée.');
    await new Promise(done => setTimeout(done, 500));
    signal.throwIfAborted();
    return { done: pending };
  });
  queue.request(symbols, true);
  await queue.wake();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(queue.status()).toMatchObject({ paused: true, message: 'Clé refusée.' });
  refuse = false;
  queue.grant();
  // Stops 100 ms into a step of 500 ms, so the pause meets it under way.
  await vi.advanceTimersByTimeAsync(100);
  queue.togglePause();
  await vi.advanceTimersByTimeAsync(5000);
  expect(queue.status()).toMatchObject({ reason: 'user', pending: 3, busy: false });

  const next = openQueue(async pending => ({ done: pending }));
  // The unknown 'X' and the second 'B' are dropped, which leaves one.
  next.restore({ ...queue.stored(), pending: ['B', 'X', 'B'] });
  expect(next.status()).toMatchObject({ reason: 'user', pending: 1 });
});
