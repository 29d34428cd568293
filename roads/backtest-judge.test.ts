/*
 * Checks the backtest engine against a second, deliberately simple calculation of one strategy.
 * The desk serves a text of minute bars, which is parsed once and given to both `runBacktest` and
 * `judge`, first long and then short. Entry and exit must agree in both bar index and price.
 */
import { expect, test } from 'vitest';
import { createDesk } from '../desk/server';
import { configOf, ruleOf } from '../src/backtest/run/config.fixture';
import { runBacktest } from '../src/backtest/run/run';
import { pages } from './open';

type Minute = Record<'time' | 'o' | 'h' | 'l' | 'c', number>;

/**
 * "The close crosses its SMA 20, in at the next open, stop and target 30, one tick of slippage", worked out with
 * nothing of the engine.
 */
function judge(bars: Minute[], side: number) {
  // Sign of the close against its average, multiplied by 20 to avoid a division. It needs 20 bars
  // up to `at`: the first call, `over(21 - 2)`, reads bars 0 to 19.
  const over = (at: number) =>
    side * (20 * bars[at].c - bars.slice(at - 19, at + 1).reduce((sum, { c }) => sum + c, 0));
  const trades = [];
  for (let at = 21; at < bars.length; at++) {
    if (!(over(at - 2) <= 0 && over(at - 1) > 0)) continue;
    const [entryIndex, entry] = [at, bars[at].o + side / 4];
    let points: number | undefined;
    // Moves the `at` of the outer loop, so trades never overlap and the search resumes after the
    // exit bar.
    for (; ; at++) {
      const [open, high, low, close] = (['o', 'h', 'l', 'c'] as const).map(
        key => side * (bars[at][key] - entry),
      );
      // An open already beyond 30 points fills at that open. Otherwise the stop is asked first: a
      // bar reaching both counts as a loss.
      if (Math.abs(open) >= 30) points = open;
      else if (Math.min(high, low) <= -30) points = -30;
      else if (Math.max(high, low) >= 30) points = 30;
      else if (at === bars.length - 1) points = close;
      if (points !== undefined) break;
    }
    trades.push({ entryIndex, entry, exitIndex: at, exit: entry + side * (points - 0.25) });
  }
  return trades;
}

test('three months of minutes give the trades of an independent calculation, long and short', async () => {
  const desk = await createDesk({ at: '2026-03-06T09:40', port: 0, pages });
  const text = await fetch(`${desk.url}/desk/samples/NQH26_simule_1min.txt`)
    .then(answer => answer.text())
    .finally(desk.close);
  const bars = text
    .trim()
    .split('\n')
    .map(line => {
      const [stamp, ...prices] = line.split(',');
      const [o, h, l, c, v] = prices.map(Number);
      return { time: Date.parse(`${stamp.replace(' ', 'T')}-05:00`), o, h, l, c, v };
    });
  for (const side of [1, -1]) {
    const entry = [
      ruleOf({ type: 'price-average', frame: '1m', bar: 'next', family: 'SMA', length: 20, direction: side }),
    ];
    const period = { start: bars[0].time, end: bars.at(-1)!.time + 60_000 };
    const { trades } = await runBacktest(
      bars,
      configOf({ ...period, side, entry, stop: 30, target: 30, slippage: 1, swing: true, capital: 1e7 }),
    );
    // Two empty lists would also be equal.
    expect(trades.length).toBeGreaterThan(500);
    expect(
      trades.map(({ entryIndex, entry, exitIndex, exit }) => ({ entryIndex, entry, exitIndex, exit })),
    ).toEqual(judge(bars, side));
  }
});
