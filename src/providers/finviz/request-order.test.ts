/*
 * Checks the order in which one window's requests are let go, with fake timers and a storage area
 * in memory.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createFinvizRequestBudget } from './request-budget';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('quotes overtake the histories that wait, which keep their order', async () => {
  const budget = createFinvizRequestBudget(createMemoryArea());
  const gone: string[] = [];
  const ask = (name: string, first = false, signal?: AbortSignal) =>
    budget.acquire(signal, first).then(
      () => gone.push(name),
      () => gone.push(`${name} given up`),
    );
  // Ten go at once and twelve wait.
  for (let index = 0; index < 22; index++) void ask(String(index));
  await vi.advanceTimersByTimeAsync(100);
  const stop = new AbortController();
  void ask('late', false, stop.signal);
  void ask('quotes', true);
  stop.abort();
  await vi.advanceTimersByTimeAsync(5000);
  // Ahead of the quotes may stand the ten first histories, the request given up and the one
  // history that was already waiting for a free slot: twelve entries, so index 12 at most.
  expect(gone.indexOf('quotes')).toBeLessThanOrEqual(12);
  const histories = gone.filter(name => /^\d+$/.test(name));
  expect(histories).toEqual(histories.map((_, index) => String(index)));
  expect(gone).toContain('late given up');
});
