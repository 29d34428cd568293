import { expect, test } from 'vitest';
import { configOf, ruleOf } from '../run/config.fixture';
import { runBacktest } from '../run/run';
import { SourceColumns } from '../sources/columns';
import { backtestThread } from './client';

const bars = Array.from({ length: 40_000 }, (_, index) => {
  const o = 100 + (index % 7);
  return { time: Date.UTC(2026, 0, 5) + index * 60_000, o, h: o + 2, l: o - 1, c: o + 1, v: index };
});
const config = configOf({ entry: [ruleOf({ length: 3 })], target: 1 });

test('a run in the thread gives all trades, and the columns back', async () => {
  const columns = SourceColumns.of(bars);
  const result = await backtestThread.runBacktest(columns, config);
  expect(result.trades.length).toBeGreaterThan(4000);
  expect(result).toEqual(await runBacktest(bars, config));
  expect(columns.at(39_999)).toEqual(bars[39_999]);
});

test('a run ends when it is called off', async () => {
  const stop = new AbortController();
  const options = { signal: stop.signal, progress: () => stop.abort(new Error('annulé')) };
  await expect(backtestThread.runBacktest(SourceColumns.of(bars), config, options)).rejects.toThrow('annulé');
});

test('candles given as trades are refused in French', async () => {
  const file = new File(['2026-03-03 10:00:00,100,102,99,101,5\n'], 'NQH26.txt');
  const { signal } = new AbortController();
  const load = backtestThread.loadTestTicks([file], 'NY', 0, Infinity, signal, () => {}, {});
  await expect(load).rejects.toThrow('transactions individuelles');
});
