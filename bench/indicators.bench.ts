import { bench, describe } from 'vitest';
import {
  emaDefinitions,
  emaSeries,
  smaDefinitions,
  smaMetrics,
  smaSeries,
} from '../src/market-time/averages';
import { candleMetrics, candleStreak } from '../src/market-time/candle-metrics';
import { activeFairValueGaps, activeInverseFairValueGaps } from '../src/market-time/fair-value-gaps';
import { medianSeries } from '../src/market-time/median';
import { nextBarStats } from '../src/market-time/next-bar';
import { bollingerReentry, rsi, rsiSeries, wilderAtr } from '../src/market-time/oscillators';
import { randomBars } from '../src/market-time/random-bars';
import { linearRegression } from '../src/market-time/regression';
import { stochasticSeries } from '../src/market-time/stochastic';
import type { Bar } from '../src/market-time/types';

const indicators: Record<string, (bars: Bar[]) => unknown> = {
  '8 SMA, series': bars => smaDefinitions.map(([length, field]) => smaSeries(bars, length, field)),
  '8 SMA, metrics': bars => smaDefinitions.map(([length, field]) => smaMetrics(bars, length, field)),
  '8 EMA, series': bars => emaDefinitions.map(({ length, field }) => emaSeries(bars, length, field)),
  RSI: bars => rsi(bars),
  'RSI, series': bars => rsiSeries(bars),
  ATR: bars => wilderAtr(bars),
  'Bollinger re-entry': bars => bollingerReentry(bars, bars.length - 1),
  'stochastic, series': bars => stochasticSeries(bars),
  'median, series': bars => medianSeries(bars),
  regression: bars => linearRegression(bars),
  'next-bar statistics': bars => nextBarStats(bars),
  'candle metrics': bars => candleMetrics(bars, bars[bars.length - 1], false),
  'candle streak': bars => candleStreak(bars),
  'fair-value gaps': bars => activeFairValueGaps(bars),
  'inverse fair-value gaps': bars => activeInverseFairValueGaps(bars),
};

const options = { time: 60, warmupTime: 30 };

for (const count of [420, 20_000]) {
  describe(`indicators over ${count} bars`, () => {
    const next = randomBars(count + 1);
    const first = next.slice(0, -1);
    for (const [name, run] of Object.entries(indicators)) {
      // A list never seen before, then the same one with one candle more.
      bench(`${name}: first call`, () => void run(first.slice()), options);
      bench(`${name}: next call`, () => void run(next), options);
    }
  });
}
