/*
 * Runs the range loader against a memory store and a fake fetcher, with six companies that receive
 * the same price history. The first test follows requests across several loaders that share one
 * store and then into another day; the second keeps one loader and refuses one company.
 */
import { expect, test, vi } from 'vitest';
import { dateText, inNewYork } from '../../market-time/time/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createNasdaqFinvizExtremes } from './load-ranges';
import { rangeDay } from './ranges';

const access = 'abcdef-012345';
const observedAt = inNewYork(Date.UTC(2026, 2, 6), 11 * 60);
const symbols = ['AAPL', 'AMZN', 'META', 'MSFT', 'NVDA', 'TSLA'];
/**
 * One row for each session that the ranges need: a single hole would leave a range undefined.
 */
const csv = [
  'Date,Open,High,Low,Close',
  ...rangeDay(observedAt).sessions.map(day => `${dateText(day)},5,9,4,5`),
].join('\n');
const tickerOf = (address: string) => new URL(address).searchParams.get('t')!;

test('each company is loaded once a day, whichever window asks', async () => {
  const storage = createMemoryArea();
  const fetcher = vi.fn(async () => new Response(csv));
  const parts: number[] = [];
  const load = (time = observedAt) =>
    createNasdaqFinvizExtremes(storage).load(access, {
      symbols,
      observedAt: time,
      fetcher,
      onPartial: ranges => parts.push(ranges.size),
    });
  expect((await load()).get('AAPL')).toMatchObject({ high52: 9, low26: 4 });
  // 0 is what storage held, 5 the first full group, 6 the remainder reported at the end.
  expect(parts).toEqual([0, 5, 6]);
  // `load` makes a new loader each time, so this one can know the ranges only through the shared
  // storage.
  await load();
  expect(fetcher).toHaveBeenCalledTimes(6);
  // Friday becomes Monday: the stored day no longer matches and all six are requested again.
  await load(observedAt + 3 * 86_400_000);
  expect(fetcher).toHaveBeenCalledTimes(12);
});

test('a quota ends the load, and what was there stays', async () => {
  const fetcher = vi.fn(async (address: string) =>
    tickerOf(address) === 'AMZN' ? new Response('', { status: 429 }) : new Response(csv),
  );
  const loader = createNasdaqFinvizExtremes(createMemoryArea());
  const load = () => loader.load(access, { symbols, observedAt, fetcher });
  const { size } = await load();
  expect(size).toBeGreaterThan(0);
  expect(size).toBeLessThan(5);
  const asked = fetcher.mock.calls.length;
  // The refused company and those not yet started are still waiting, so the second load requests
  // nothing.
  expect((await load()).size).toBe(size);
  expect(fetcher).toHaveBeenCalledTimes(asked);
  await expect(loader.load('', { symbols })).rejects.toMatchObject({ kind: 'rights' });
});
