/*
 * Checks the thread client and the job code behind it, comparing their trades with those of a
 * direct `runBacktest`. Some tests start a real worker; the one on bias calls `answerBacktestJob`
 * itself to get at the verdicts it returns.
 */
import { expect, test } from 'vitest';
import { configOf, ruleOf } from '../run/config.fixture';
import { tapeBars } from '../run/minutes.fixture';
import { runBacktest } from '../run/run';
import { SourceColumns } from '../sources/columns';
import { backtestThread } from './client';
import { answerBacktestJob } from './jobs';
import type { KeptVerdicts } from './kept-verdicts';
import type { BacktestJob, BacktestReply } from './protocol';

/**
 * Prices repeat every seven minutes, which gives a large number of trades from a simple rule.
 */
const bars = Array.from({ length: 40_000 }, (_, index) => {
  const o = 100 + (index % 7);
  return { time: Date.UTC(2026, 0, 5) + index * 60_000, o, h: o + 2, l: o - 1, c: o + 1, v: index };
});
const config = configOf({ entry: [ruleOf({ length: 3 })], target: 1 });

test('a run in the thread gives all trades, and the columns back', async () => {
  const columns = SourceColumns.of(bars);
  const result = await backtestThread.runBacktest(columns, config);
  // More than two messages' worth at 2000 trades each, so the joining of batches is tested too.
  expect(result.trades.length).toBeGreaterThan(4000);
  expect(result).toEqual(await runBacktest(bars, config));
  // Reading the last bar would fail if the buffers lent to the thread hadn't come back.
  expect(columns.at(39_999)).toEqual(bars[39_999]);
});

test('entries by bias are the same from several threads, and are read once for all targets', async () => {
  const minutes = tapeBars('2026-03-03T00:00Z', '2026-03-04T12:00Z');
  const byBias = configOf({
    start: minutes.at(-300)!.time,
    stop: 5,
    target: 5,
    biasEntryEnabled: true,
    biasSelection: { '5m': ['bull-normal', 'bull-strong'] },
  });
  const run = async (target: number, kept?: KeptVerdicts) => {
    const replies: BacktestReply[] = [];
    const { packed } = SourceColumns.of(minutes);
    const job: BacktestJob = { type: 'run', packed, config: { ...byBias, target }, kept };
    // The callback ignores the transfer list, so nothing is detached and `first.kept` can be
    // handed in again.
    await answerBacktestJob(job, reply => replies.push(reply));
    const trades = replies.flatMap(reply => ('trades' in reply ? reply.trades : []));
    const last = replies.at(-1)!;
    return { trades, kept: 'done' in last ? last.done.kept : undefined };
  };
  const first = await run(5);
  expect(first.trades.length).toBeGreaterThan(5);
  expect(first.trades).toEqual((await runBacktest(minutes, byBias)).trades);
  const second = await run(9, first.kept);
  expect(second.trades).toEqual((await runBacktest(minutes, { ...byBias, target: 9 })).trades);
  // Blanked verdicts leave no trades, which proves that the kept ones are used: a fresh reading
  // would find the entries again.
  first.kept!.signals.fill(0);
  expect((await run(9, first.kept)).trades).toEqual([]);
});

test('a run ends when it is called off', async () => {
  const stop = new AbortController();
  // The run aborts itself at its first progress report, so it's surely under way by then.
  const options = { signal: stop.signal, progress: () => stop.abort(new Error('annulé')) };
  await expect(backtestThread.runBacktest(SourceColumns.of(bars), config, options)).rejects.toThrow('annulé');
});

test('candles given as trades are refused in French', async () => {
  // Six fields a row, with four prices, make this a candle file despite a name that fits a tick
  // file.
  const file = new File(['2026-03-03 10:00:00,100,102,99,101,5\n'], 'NQH26.txt');
  const { signal } = new AbortController();
  const load = backtestThread.loadTestTicks([file], 'NY', 0, Infinity, signal, () => {}, {});
  await expect(load).rejects.toThrow('transactions individuelles');
});
