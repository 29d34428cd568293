/*
 * Exercises the insider collector against an in-memory storage area and a stubbed service. Each
 * window made here has its own queue, while windows given the same storage share the record and
 * the daily budget. Time moves only when a test sets it, so pauses are checked without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSharedValue } from '../../../shell/shared-value';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { ndxNewsWeights } from '../../nasdaq-scope';
import { createInsiderCollector, type InsiderService } from './collector';
import { corporateRecord } from './record';

// Only Date is replaced; promises and real timers keep running, so awaited collector steps still
// finish.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-03-06T14:00:00Z') }));
afterEach(() => void vi.useRealTimers());

function openWindow(storage = createMemoryArea(), more: Partial<InsiderService> = {}) {
  const record = createSharedValue(storage, 'record', corporateRecord, () => {});
  const report = vi.fn();
  const service = {
    credential: async () => 'key',
    isAllowed: async () => true,
    ask: async () => ({ data: [] }),
    received() {},
    ...more,
  };
  return { ...createInsiderCollector(storage, record, service, report), record, report };
}

test('two windows together ask ten companies a day, each once, 14 s apart', async () => {
  const storage = createMemoryArea();
  const asked: [string, number][] = [];
  // The push runs as the answer is built, so each request is logged with the time it left.
  const ask = async (symbol: string) => ({ data: [], count: asked.push([symbol, Date.now()]) });
  const windows = [openWindow(storage, { ask }), openWindow(storage, { ask })];
  const symbols = [...ndxNewsWeights.keys()].slice(0, 12);
  for (const one of windows) one.enqueue(symbols);
  // Ten requests 14 s apart span 126 s; 200 steps of 2 s cover 400 s, so the eleventh company
  // meets the budget.
  for (let step = 0; step < 200; step++) {
    await Promise.all(windows.map(one => one.loadOne()));
    vi.setSystemTime(Date.now() + 2000);
  }
  expect(asked.map(([symbol]) => symbol)).toEqual(symbols.slice(0, 10));
  expect(Math.min(...asked.slice(1).map(([, time], place) => time - asked[place][1]))).toBeGreaterThanOrEqual(
    14_000,
  );
  expect(windows[0].report).toHaveBeenLastCalledWith(expect.stringContaining('budget de ce module atteint'));
});

test('without a key it says so and rests for an hour', async () => {
  const one = openWindow(undefined, { credential: async () => undefined });
  one.enqueue(['AAPL']);
  await one.loadOne();
  expect(one.report).toHaveBeenLastCalledWith(expect.stringContaining('configure ta clé'));
  // One second short of the hour. The failure has emptied the queue, so only the pause can make
  // isIdle false.
  vi.setSystemTime(Date.now() + 3_599_000);
  expect(one.isIdle()).toBe(false);
});

test('the answer to a key that was changed meanwhile is dropped', async () => {
  // The reset happens while the answer is being made, so the signal is already aborted when the
  // collector receives it.
  const one = openWindow(undefined, { ask: async () => ({ data: [], changed: one.reset() }) });
  one.enqueue(['AAPL']);
  await one.loadOne();
  expect([one.record.value.cache, one.isIdle()]).toEqual([{}, true]);
});
