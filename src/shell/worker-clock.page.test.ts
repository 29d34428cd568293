import { afterEach, expect, test, vi } from 'vitest';

const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

afterEach(() => {
  vi.unstubAllGlobals();
  vi.resetModules();
});

/** A worker that the page's security policy refuses. */
class RefusedWorker {
  onerror?: () => void;
  constructor() {
    setTimeout(() => this.onerror?.());
  }
  postMessage() {}
  terminate() {}
}

test.each([
  ['in a thread', Worker],
  ['without workers', undefined],
  ['after the thread was refused', RefusedWorker],
])('the clock ticks until it is stopped %s', async (_, worker) => {
  vi.stubGlobal('Worker', worker);
  const { after, every } = await import('./worker-clock');
  const tick = vi.fn();
  const once = vi.fn();
  const never = vi.fn();
  const stop = every(15, tick);
  after(15, once);
  after(15, never)();
  await vi.waitFor(() => expect(tick.mock.calls.length).toBeGreaterThan(3));
  stop();
  const ticks = tick.mock.calls.length;
  await pause(60);
  expect([tick.mock.calls.length, once.mock.calls.length, never.mock.calls.length]).toEqual([ticks, 1, 0]);
});

test('a page that was busy gets one late tick, not a burst', async () => {
  const { every } = await import('./worker-clock');
  const tick = vi.fn();
  const stop = every(20, tick);
  await vi.waitFor(() => expect(tick).toHaveBeenCalled());
  tick.mockClear();
  const busyUntil = performance.now() + 300;
  while (performance.now() < busyUntil);
  await pause(1);
  expect(tick.mock.calls.length).toBeLessThan(3);
  stop();
});
