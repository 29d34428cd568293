/*
 * Checks the wait after a quota refusal by moving the clock between calls of `refresh`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createRangeKeeper } from './ranges';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the ranges that a quota held up are asked for a minute later, not in half an hour', async () => {
  // Only `Date` is faked: `expect.poll` needs real timers to go on.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-03-06T11:00-05:00') });
  vi.stubGlobal('chrome', { storage: { local: createMemoryArea(), session: createMemoryArea() } });
  const answers = [
    new Response('', { status: 429 }),
    new Response('Date,Open,High,Low,Close\n2026-03-05,5,9,4,5'),
  ];
  vi.stubGlobal('fetch', async () => answers.shift());
  const keeper = createRangeKeeper(['AAPL'], () => {});
  async function rangesAfter(seconds: number): Promise<number> {
    vi.setSystemTime(Date.now() + seconds * 1000);
    keeper.refresh('abcdef-012345', Date.now());
    await expect.poll(() => keeper.loading).toBe(false);
    return keeper.ranges.size;
  }
  // The calls fall at 0, 10 and 70 s. A request at 10 s would already take the second answer and
  // give 1.
  expect([await rangesAfter(0), await rangesAfter(10), await rangesAfter(60)]).toEqual([0, 0, 1]);
});
