/*
 * Plays a hub on fake timers, so that ninety seconds of events, answers and silence pass at once,
 * and checks when `createSilenceWatch` reports its death.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createSilenceWatch, lookInterval } from './silence';

afterEach(() => void vi.useRealTimers());

/** A hub that sends an event every so many ms and answers after `way`, until it dies at 60 s and speaks again at 80 s. */
function play(every: number, way: number) {
  vi.useFakeTimers();
  const start = performance.now();
  const told: (number | undefined)[] = [];
  const watch = createSilenceWatch(
    () => setTimeout(speak, way),
    since => told.push(since === undefined ? undefined : (performance.now() - since) / 1000),
  );
  const speak = () => {
    const now = performance.now() - start;
    // Events and answers both pass here, so from 60 s on neither is heard.
    if (now < 60_000 || now > 80_000) watch.hear();
  };
  setInterval(speak, every);
  setInterval(watch.look, lookInterval);
  vi.advanceTimersByTime(90_000);
  return told;
}

test.each([
  [100, 50],
  [7000, 50],
  [1e6, 1500],
])('a hub with an event every %i ms that dies is told in time, once, and never before', (every, way) => {
  // In the last row the hub is heard for the last time at 57 s, asked at 58.5 s and told dead at
  // 60.5 s, which gives 3.5.
  const [after, back, ...more] = play(every, way);
  expect(after).toBeGreaterThan(1.5);
  expect(after).toBeLessThan(4.6);
  expect([back, more]).toEqual([undefined, []]);
});

test('a page that was busy first reads what has come meanwhile', () => {
  vi.useFakeTimers();
  const tell = vi.fn();
  const { look } = createSilenceWatch(() => {}, tell);
  // Each gap exceeds 1000 ms, so a question still open is dropped and asked anew; kept, it would
  // be 5 s old at the second look, past the 1.9 s allowed.
  for (const pause of [1600, 5000, 5000]) {
    vi.advanceTimersByTime(pause);
    look();
  }
  expect(tell).not.toHaveBeenCalled();
});
