/*
 * Checks the candle length chosen for a trade, the folding of bars into candles, and the exact
 * keys under which notes are stored.
 */
import { expect, test } from 'vitest';
import { closing } from '../closing.fixture';
import { tradeJournalKey } from './journal-key';
import { replayTradeChart, tradeChartWindow } from './trade-chart';

// Three hours over 150 candles need 72 s, so the next step, 120 s, is taken. Beyond the longest
// step, whole days are used: 200 days need 1.33 and get 2.
test.each([
  [120, 1000, 1],
  [3 * 3600, 1000, 120],
  [200 * 86_400, 1000, 2 * 86_400],
  [10, 60_000, 60],
  [undefined, 1000, 1],
])('a trade of %s s, in bars of %s ms, gets candles of %s s', (held, minimum, seconds) => {
  expect(tradeChartWindow(closing(0, undefined, held), minimum).step).toBe(seconds * 1000);
});

test('seconds are folded into candles, and nothing after the exit shows', () => {
  const bars = Array.from({ length: 600 }, (_, n) => ({
    time: n * 1000,
    o: n,
    h: n + 2,
    l: n - 1,
    c: n + 1,
  }));
  const chart = replayTradeChart(bars, { entry: { time: 202_000 }, exit: { time: 502_000, price: 1 } }, 0.25);
  // 300 s held gives steps of 5 s; the entry's candle starts at 200 s, and 18 candles earlier is
  // 110 s.
  expect(chart.bars[0]).toEqual({ time: 110_000, o: 110, h: 116, l: 109, c: 115 });
  expect(chart.bars.at(-1)).toEqual({ time: 500_000, o: 500, h: 504, l: 499, c: 503 });
});

test('stored notes keep their keys', () => {
  const trade = closing(7, undefined, 1);
  expect(tradeJournalKey('VevozudU', 12, trade)).toBe('tradeJournal:["VevozudU",12,"NQ.H25","7"]');
  expect(tradeJournalKey('Replay', 'a', trade)).toBe(
    'tradeJournal:["Replay","a","7",1738681199000,100,1738681200000,101]',
  );
});
