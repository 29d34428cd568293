import { Tape } from '../desk/market/tape';
import { configOf, ruleOf } from '../src/backtest/run/config.fixture';
import { runBacktest } from '../src/backtest/run/run';
import type { BacktestConfig } from '../src/backtest/run/types';
import { SourceColumns } from '../src/backtest/sources/columns';
import { calendarDay, minute } from '../src/market-time/time/clock';
import type { TestRule } from '../src/tables-alerts/conditions/types';

// The aims: a year of minutes with one closed-bar rule in 1 s and ten years in ten, a month of trades with one rule on
// the forming bar in a minute, a month of entries by bias in two, and 18 years of minutes within 400 MB.

const end = Date.UTC(2026, 2, 6);
const tape = new Tape();
const nq = { offset: 0, volume: 'nq' } as const;

function history(days: number, kind: 'bars' | 'trades' = 'bars'): SourceColumns {
  const columns = SourceColumns.empty(kind);
  for (let from = end - days * calendarDay; from < end; from += calendarDay) {
    const to = from + calendarDay;
    if (kind === 'bars')
      for (const bar of tape.bars(nq, { ms: minute }, from, to, Infinity)) columns.addBar(bar);
    else
      for (const { time, price: c, volume } of tape.trades(nq, from, to))
        columns.add(time, c, c, c, c, volume);
  }
  return columns;
}

async function measure(name: string, bars: SourceColumns, more: Partial<BacktestConfig> = {}): Promise<void> {
  const begin = performance.now();
  const { trades } = await runBacktest(bars, configOf({ stop: 30, target: 30, ...more }));
  const seconds = ((performance.now() - begin) / 1000).toFixed(1);
  const size = bars.packed.chunks.reduce((sum, { byteLength }) => sum + byteLength / 1e6, 0).toFixed(0);
  console.log(`${name}: ${seconds} s, ${bars.length} rows in ${size} MB, ${trades.length} trades`);
}

/** The rules that read the most bars at each close: a year of any of them is allowed 5 s. */
const heavyRules: Partial<TestRule>[] = [
  { type: 'averages', family: 'EMA', otherFamily: 'EMA' },
  { type: 'rsi', length: 14, threshold: 50 },
  { type: 'trend-line' },
  { type: 'pattern' },
  { type: 'bos' },
  { type: 'choch' },
  { type: 'sweep' },
  { type: 'bsl' },
  { type: 'support', length: 2, threshold: 10 },
];

const year = history(365);
await measure('a year of minutes', year);
for (const rule of heavyRules) await measure(`a year of ${rule.type}`, year, { entry: [ruleOf(rule)] });
await measure('ten years of minutes', history(3650));
await measure('a month of trades', history(30, 'trades'), {
  resolution: 0,
  entry: [ruleOf({ bar: 'current' })],
});
await measure('a month of entries by bias', history(30), {
  biasEntryEnabled: true,
  biasSelection: { '15m': ['bull-normal', 'bull-strong'] },
});
