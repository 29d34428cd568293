import { bench, describe } from 'vitest';
import { adxSeries } from '../src/chart/adx';
import { detectCandlestickPatterns } from '../src/chart/candlestick-patterns';
import { chartAverages } from '../src/chart/chart-averages';
import { chartBars } from '../src/chart/chart-data';
import { analyzeChartPatterns, recentChartPatterns } from '../src/chart/chart-pattern-analysis';
import { chartPriceGuides } from '../src/chart/chart-price-guides';
import {
  channelOverlay,
  supportResistance,
  supportResistanceOverlay,
} from '../src/chart/chart-price-indicators';
import { trendLineAnchors } from '../src/chart/chart-trends';
import { structureLiquidity } from '../src/chart/chart-zones';
import { emaDefinitions, emaSeries, simpleMetrics, smaDefinitions } from '../src/market-time/averages';
import { candleMetrics, candleStreak } from '../src/market-time/candle-metrics';
import { sessionClock } from '../src/market-time/clock';
import { activeFairValueGaps, activeInverseFairValueGaps } from '../src/market-time/fair-value-gaps';
import { historyLimit, indicatorFrames } from '../src/market-time/frames';
import { medianOverlay, medianSeries } from '../src/market-time/median';
import { nextBarStats } from '../src/market-time/next-bar';
import { activeOrderBlocks } from '../src/market-time/order-blocks';
import { bollingerReentry, rsi, wilderAtr } from '../src/market-time/oscillators';
import { priceRows } from '../src/market-time/price-rows';
import { randomBars } from '../src/market-time/random-bars';
import { linearRegression } from '../src/market-time/regression';
import { stochasticSeries } from '../src/market-time/stochastic';
import { ttmSqueezeSeries } from '../src/market-time/ttm-squeeze';
import type { BarSeries } from '../src/market-time/types';
import { elliottOverlay } from '../src/market-time/wave-squeeze';
import { closingUnit } from './closing-unit';

const options = { time: 60, warmupTime: 30 };

type Readings = Record<string, (source: BarSeries) => unknown>;

/** What the tables and the alerts of a unit read when one of its candles closes. */
const readings: Readings = {
  '8 SMA, metrics': ({ closed }) => {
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
  candlesticks: ({ closed }) => detectCandlestickPatterns(closed, { tickSize: 0.25, lookback: 2 }),
};

/** What a chart of the unit's last 120 candles adds with everything on. */
const overlays: Readings = {
  'averages on the chart': source => {
    const selection = { '1m': ['SMA', 'EMA'] };
    return chartAverages(source.closed.slice(-120), new Map([['1m', source]]), selection, '1m');
  },
  'medians, channels, levels and waves on the chart': source => {
    const bars = source.closed.slice(-120);
    const selection = { '1m': [medianOverlay, channelOverlay, supportResistanceOverlay, elliottOverlay] };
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
    const known = randomBars(count);
    for (const [name, run] of Object.entries({ ...readings, ...overlays })) {
      bench(`${name}: first call`, () => void run({ closed: known.slice(), revision: 0 }), options);
      const close = closingUnit(count);
      bench(`${name}: one candle more`, () => void run(close()), options);
    }
  });
}

describe(`a minute at which all ${indicatorFrames.length} units close`, () => {
  for (const [name, all] of [
    ['tables and alerts', readings],
    ['every overlay of the chart', overlays],
  ] as const) {
    const units = indicatorFrames.map(() => closingUnit(historyLimit));
    bench(name, () => {
      for (const close of units) {
        const source = close();
        for (const run of Object.values(all)) run(source);
      }
    });
  }
});

describe('New York clock, a week of minutes', () => {
  const start = Date.UTC(2025, 2, 5);
  const times = Array.from({ length: 7 * 1440 }, (_, minute) => start + minute * 60_000);
  const platform = new Intl.DateTimeFormat('en-CA', {
    timeZone: 'America/New_York',
    dateStyle: 'short',
    timeStyle: 'short',
    hourCycle: 'h23',
  });
  bench('sessionClock', () => times.forEach(time => void sessionClock(time)));
  bench('the platform’s formatter', () => times.forEach(time => void platform.format(time)));
});
