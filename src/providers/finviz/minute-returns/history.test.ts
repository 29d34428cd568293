/*
 * Runs the history loader against a fake clock, a memory storage and a fetcher that answers with
 * the minutes that have ended by the fake time. The first test counts requests to show when stored
 * minutes are enough; the second shows how a refusal ends a load.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { inNewYork } from '../../../market-time/time/clock';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createFinvizHeatmapHistory } from './history';

const friday = Date.UTC(2026, 2, 6);
const start = inNewYork(friday, 9 * 60 + 30);
const symbols = ['AAPL', 'MSFT'];

beforeEach(() => void vi.useFakeTimers({ now: inNewYork(friday, 10 * 60) }));
afterEach(() => void vi.useRealTimers());

function candles(address: string): Response {
  // At 10:00 this gives 30 candles, the last from 9:59 to 10:00, so its end equals the clock.
  const count = Math.floor((Date.now() - start) / 60_000);
  const date = Array.from({ length: count }, (_, index) => start / 1000 + index * 60);
  const prices = date.map(() => 5);
  const ticker = new URL(address).searchParams.get('ticker');
  return Response.json({
    ticker,
    timeframe: 'i1',
    date,
    open: prices,
    high: prices,
    low: prices,
    close: prices,
  });
}

test('the minutes of one access serve every window, and are asked for again only when they are old', async () => {
  const storage = createMemoryArea();
  const fetcher = vi.fn(async (address: string) => candles(address));
  const load = async (access = 'abcdef-012345') => {
    // Each call makes a new loader without memory, so whatever is reused must have come through
    // the storage.
    const histories = await createFinvizHeatmapHistory(storage).load(access, { symbols, fetcher });
    return histories.get('MSFT')?.at(-1)?.endTime;
  };
  expect(await load()).toBe(Date.now());
  await vi.advanceTimersByTimeAsync(4 * 60_000);
  await load();
  expect(fetcher).toHaveBeenCalledTimes(2);
  // Both symbols were asked for at 10:00, so 10:04 is too early and 10:05 is the first moment for
  // two more requests.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await load()).toBe(Date.now());
  expect(fetcher).toHaveBeenCalledTimes(4);
  await load('another-012345');
  expect(fetcher).toHaveBeenCalledTimes(6);
  expect(JSON.stringify(await storage.get())).not.toContain('012345');

  // The last minutes are there once the market has closed.
  vi.setSystemTime(inNewYork(friday, 15 * 60 + 58));
  await load();
  // Only three minutes have passed, but an attempt from before the close doesn't hold back the
  // request for the last minutes.
  vi.setSystemTime(inNewYork(friday, 16 * 60 + 1));
  expect(await load()).toBe(inNewYork(friday, 16 * 60));
});

test('a sign-in page ends the load, and what came before it is told', async () => {
  const parts: number[] = [];
  const load = createFinvizHeatmapHistory(createMemoryArea()).load('abcdef-012345', {
    symbols,
    fetcher: async address => (address.includes('MSFT') ? new Response('<html>') : candles(address)),
    onPartial: histories => parts.push(histories.size),
  });
  await expect(load).rejects.toMatchObject({ kind: 'rights' });
  // AAPL is still told although MSFT was refused, because the last partial goes out before the
  // error is thrown.
  expect(parts.at(-1)).toBe(1);
});
