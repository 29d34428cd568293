/*
 * Times what is read from a unit's candles when one closes, in three ways. Each reading and
 * overlay runs alone, on a copied array and after one candle more; then whole groups run over all
 * indicator frames, as in a minute that closes every unit. `readings` and `overlays` are tables of
 * functions that take a series, which lets the same loops drive both. The last group compares the
 * New York clock with the platform's own formatter.
 */
import { bench, describe } from 'vitest';
import { chartBars } from '../src/chart/chart-data';
import { detectCandlestickPatterns } from '../src/chart/detectors/candlestick-patterns';
import { analyzeChartPatterns, recentChartPatterns } from '../src/chart/detectors/chart-pattern-analysis';
import { trendLineAnchors } from '../src/chart/detectors/chart-trends';
import { structureLiquidity } from '../src/chart/detectors/chart-zones';
import { adxSeries } from '../src/chart/indicators/adx';
import { chartAverages } from '../src/chart/indicators/chart-averages';
import { chartPriceGuides } from '../src/chart/indicators/chart-price-guides';
import {
  channelOverlay,
  supportResistance,
  supportResistanceOverlay,
} from '../src/chart/indicators/chart-price-indicators';
import { priceRows } from '../src/market-time/candles/price-rows';
import { randomBars } from '../src/market-time/candles/random-bars.fixture';
import {
  emaDefinitions,
  emaSeries,
  simpleMetrics,
  smaDefinitions,
} from '../src/market-time/indicators/averages';
import { candleMetrics, candleStreak } from '../src/market-time/indicators/candle-metrics';
import { medianOverlay, medianSeries } from '../src/market-time/indicators/median';
import { nextBarStats } from '../src/market-time/indicators/next-bar';
import { bollingerReentry, rsi, wilderAtr } from '../src/market-time/indicators/oscillators';
import { linearRegression } from '../src/market-time/indicators/regression';
import { stochasticSeries } from '../src/market-time/indicators/stochastic';
import { ttmSqueezeSeries } from '../src/market-time/indicators/ttm-squeeze';
import { elliottOverlay } from '../src/market-time/indicators/wave-squeeze';
import {
  activeFairValueGaps,
  activeInverseFairValueGaps,
} from '../src/market-time/structure/fair-value-gaps';
import { activeOrderBlocks } from '../src/market-time/structure/order-blocks';
import { sessionClock } from '../src/market-time/time/clock';
import { historyLimit, indicatorFrames } from '../src/market-time/time/frames';
import type { BarSeries } from '../src/market-time/types';
import { closingUnit } from './closing-unit';

/**
 * The 17 readings and 8 overlays run in two situations at two lengths, which makes 100 benchmarks,
 * hence the short times.
 */
const options = { time: 60, warmupTime: 30 };

/**
 * The results are of type unknown because the benchmarks run these functions and drop what they
 * give.
 */
type Readings = Record<string, (source: BarSeries) => unknown>;

/** What the tables and the alerts of a unit read when one of its candles closes. */
const readings: Readings = {
  '8 SMA, metrics': ({ closed }) => {
    // Built once for all the averages, and inside the timed work, so its cost is shared between
    // them.
    const prices = priceRows(closed);
    return smaDefinitions.map(([length, field]) => simpleMetrics(prices, length, field));
  },
  '8 EMA, series': ({ closed }) =>
    emaDefinitions.map(({ length, field }) => emaSeries(closed, length, field)),
  RSI: ({ closed }) => rsi(closed),
  ATR: ({ closed }) => wilderAtr(closed),
  'Bollinger re-entry': ({ closed }) => bollingerReentry(closed, closed.length - 1),
  regression: ({ closed }) => linearRegression(closed),
  'next-bar statistics': ({ closed }) => nextBarStats(closed),
  'candle metrics': ({ closed }) => candleMetrics(closed, closed[closed.length - 1], false),
  'candle streak': ({ closed }) => candleStreak(closed),
  'fair-value gaps': ({ closed }) => activeFairValueGaps(closed),
  'inverse fair-value gaps': ({ closed }) => activeInverseFairValueGaps(closed),
  'order blocks': ({ closed }) => activeOrderBlocks(closed, 1),
  'market structure': ({ closed }) => structureLiquidity(closed),
  'supports and resistances': ({ closed }) => supportResistance(closed, 0.25),
  'trend lines': ({ closed }) => trendLineAnchors(closed),
  'chart figures': ({ closed }) => analyzeChartPatterns(closed, true),
  // Looks back 2 candles, where the overlay of recent candlesticks below looks back 90.
  candlesticks: ({ closed }) => detectCandlestickPatterns(closed, { tickSize: 0.25, lookback: 2 }),
};

/** What a chart of the unit's last 120 candles adds with everything on. */
const overlays: Readings = {
  'averages on the chart': source => {
    // The key has to be the same in the selection, in the map of series and in the last argument.
    // The chart gets 120 candles, while the map holds the whole series.
    const selection = { '1m': ['SMA', 'EMA'] };
    return chartAverages(source.closed.slice(-120), new Map([['1m', source]]), selection, '1m');
  },
  'medians, channels, levels and waves on the chart': source => {
    const bars = source.closed.slice(-120);
    const selection = { '1m': [medianOverlay, channelOverlay, supportResistanceOverlay, elliottOverlay] };
    // One minute after the last candle shown begins. It needs at least 120 candles: with fewer,
    // `bars[119]` is undefined and this throws.
    const cutoff = bars[119].time + 60_000;
    return chartPriceGuides(bars, new Map(), selection, source, '1m', cutoff, chartBars, 0.25);
  },
  'ADX, series': ({ closed }) => adxSeries(closed),
  'stochastic, series': ({ closed }) => stochasticSeries(closed),
  'median, series': ({ closed }) => medianSeries(closed),
  'squeeze, series': ({ closed }) => ttmSqueezeSeries(closed),
  'all recent figures': ({ closed }) => recentChartPatterns(closed),
  'all recent candlesticks': ({ closed }) =>
    detectCandlestickPatterns(closed, { tickSize: 0.25, lookback: 90 }),
};

for (const count of [historyLimit, 20_000]) {
  describe(`indicators over ${count} candles`, () => {
    // Shared by all benchmarks of this length, so each first call gets a copy and not this array.
    const known = randomBars(count);
    for (const [name, run] of Object.entries({ ...readings, ...overlays })) {
      bench(`${name}: first call`, () => void run({ closed: known.slice(), revision: 0 }), options);
      // Made outside the timed function and once for each benchmark, so that its set-up isn't
      // measured and no two benchmarks draw from the same unit.
      const close = closingUnit(count);
      // Takes the next state of the unit and reads it, so the time covers both.
      bench(`${name}: one candle more`, () => void run(close()), options);
    }
  });
}

describe(`a minute at which all ${indicatorFrames.length} units close`, () => {
  for (const [name, all] of [
    ['tables and alerts', readings],
    ['every overlay of the chart', overlays],
  ] as const) {
    // The units live on between iterations, so each iteration stands for the next such minute and
    // not for a first call.
    const units = indicatorFrames.map(() => closingUnit(historyLimit));
    bench(name, () => {
      for (const close of units) {
        // Taken once for the whole group: every function reads the same source, so what one of
        // them keeps for that series can serve the next.
        const source = close();
        for (const run of Object.values(all)) run(source);
      }
    });
  }
});

describe('New York clock, a week of minutes', () => {
  // Months count from 0, so this is 5 March 2025. The week holds the change to summer time on 9
  // March, when New York's clock goes from 2:00 to 3:00.
  const start = Date.UTC(2025, 2, 5);
  const times = Array.from({ length: 7 * 1440 }, (_, minute) => start + minute * 60_000);
  // Built once, outside the timed function, because creating a formatter costs far more than using
  // it.
  const platform = new Intl.DateTimeFormat('en-CA', {
    timeZone: 'America/New_York',
    dateStyle: 'short',
    timeStyle: 'short',
    hourCycle: 'h23',
  });
  // One iteration converts all 10,080 minutes, so a single conversion takes the figure divided by
  // that.
  bench('sessionClock', () => times.forEach(time => void sessionClock(time)));
  bench('the platform’s formatter', () => times.forEach(time => void platform.format(time)));
});
