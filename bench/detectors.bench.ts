/*
 * Times detectors over random candles in two situations: on a newly copied array, and after one
 * candle more. The detectors share one `(source, now)` signature, so a single loop registers both
 * benchmarks for each of them at two history lengths. The second half fills trade buffers of three
 * sizes and times the footprint as a trade arrives and as the chart is dragged, then the layout of
 * bubbles from finished rows.
 */
import { bench, describe } from 'vitest';
import { detectCandlestickPatterns } from '../src/chart/detectors/candlestick-patterns';
import { analyzeChartPatterns, recentChartPatterns } from '../src/chart/detectors/chart-pattern-analysis';
import { trendLineAnchors } from '../src/chart/detectors/chart-trends';
import { chartZones, zoneKinds } from '../src/chart/detectors/chart-zones';
import { chartFootprint } from '../src/chart/indicators/chart-footprint';
import { layoutVolumeBubbles } from '../src/chart/indicators/chart-volume-bubbles';
import { createVolumeTradeBuffer } from '../src/feeds/trade-buffer';
import { verifiedJournalCandleSource } from '../src/market-time/candles/external-chart-history';
import { rollingFourHourJournalSource } from '../src/market-time/candles/journal-window';
import { rollingQuoteCandles } from '../src/market-time/candles/quote-candles';
import { randomBars } from '../src/market-time/candles/random-bars.fixture';
import { squeezeRisk } from '../src/market-time/indicators/squeeze-risk';
import { elliottWaves, squeezeSeries, ttmSqueeze } from '../src/market-time/indicators/wave-squeeze';
import { sessionVwap } from '../src/market-time/levels/volume-levels';
import { activeOrderBlocks, orderBlockReactions } from '../src/market-time/structure/order-blocks';
import { confirmedPatterns, marketStructure } from '../src/market-time/structure/patterns';
import { rsiDivergences } from '../src/market-time/structure/rsi-divergence';
import { frames, historyLimit } from '../src/market-time/time/frames';
import type { BarSeries } from '../src/market-time/types';
import { closingUnit } from './closing-unit';

/**
 * Kept short because the first loop alone registers 64 benchmarks: 16 detectors, two situations,
 * two lengths.
 */
const options = { time: 60, warmupTime: 30 };
const minute = 60_000;
/**
 * The assertion hides a missing key: an unknown one gives undefined here and fails only where the
 * frame is used.
 */
const unit = (key: string) => frames.find(frame => frame.key === key)!;
const oneMinute = unit('1m');
const fiveMinutes = unit('5m');

const detectors: Record<string, (source: BarSeries, now: number) => unknown> = {
  'candlesticks, last 4 candles': ({ closed }) => detectCandlestickPatterns(closed, { tickSize: 0.25 }),
  'candlesticks, last 90 candles': ({ closed }) =>
    detectCandlestickPatterns(closed, { tickSize: 0.25, lookback: 90 }),
  'chart figures, now': ({ closed }) => analyzeChartPatterns(closed),
  'chart figures, last 24 candles': ({ closed }) => recentChartPatterns(closed),
  'zones and structure of a unit': (source, now) =>
    chartZones([{ frame: oneMinute, source }], { '1m': [...zoneKinds] }, now),
  'trend lines': ({ closed }) => trendLineAnchors(closed),
  'market structure, double turns': ({ closed }) => [marketStructure(closed), confirmedPatterns(closed)],
  'order blocks and reactions': ({ closed }) => orderBlockReactions(closed, activeOrderBlocks(closed, 1)),
  'RSI divergences': ({ closed }) => rsiDivergences(closed, 0.25),
  'squeeze, series': ({ closed }) => squeezeSeries(closed),
  'squeeze, last candle': ({ closed }) => ttmSqueeze(closed),
  'Elliott waves': ({ closed }) => elliottWaves(closed.slice(-300)),
  'session VWAP': (source, now) => sessionVwap(source, now),
  'verified 5-minute candles': (source, now) =>
    verifiedJournalCandleSource({ frame: fiveMinutes, minuteSource: source, now }),
  'rolling quotes': (source, now) => rollingQuoteCandles(source, now),
  'rolling four hours': (source, now) => rollingFourHourJournalSource(source, now, { globex: true }),
};

for (const count of [historyLimit, 20_000]) {
  describe(`detectors over ${count} candles`, () => {
    const known = randomBars(count);
    const now = known[count - 1].time + minute;
    for (const [name, run] of Object.entries(detectors)) {
      // The slice gives each iteration a new array, so a result remembered for an earlier array
      // can't be found again. The copy is part of the time.
      bench(`${name}: first call`, () => void run({ closed: known.slice(), revision: 0 }, now), options);
      const close = closingUnit(count);
      bench(
        `${name}: one candle more`,
        () => {
          // The growing step is timed too. `now` is taken from the candle just returned, as the
          // fixed one above belongs to `known`.
          const source = close();
          run(source, source.closed[source.closed.length - 1].time + minute);
        },
        options,
      );
    }
    if (count > historyLimit) bench('squeeze risk', () => void squeezeRisk(known), options);
  });
}

const displayed = 420;
const session = displayed * minute;
/**
 * Twice the candles shown, with time 0 at the first one shown: index 420 is at 0 and index 0 at
 * -25,200,000 ms. The earlier half is there to be dragged into view.
 */
const candles = randomBars(2 * displayed).map((bar, index) => ({
  ...bar,
  time: (index - displayed) * minute,
}));

for (const held of [1000, 30_000, 300_000]) {
  describe(`volume footprint of ${displayed} candles, ${held} trades held`, () => {
    const filled = () => {
      const buffer = createVolumeTradeBuffer();
      for (let index = 0; index < held; index++) {
        // Spreads the trades evenly and keeps price and time on the same candle. Of 1000 trades,
        // number 500 takes candle 420 + 210, and its time of 12,600,000 ms is the start of that
        // very minute.
        const { l, h } = candles[displayed + Math.floor((index * displayed) / held)];
        // Walks the quarter points from low to high, both included. A range of 2 has 9 prices, so
        // trade 3 gets 21 % 9 = 3 steps, which is 0.75 above the low.
        const price = l + ((index * 7) % (4 * (h - l) + 1)) / 4;
        buffer.add((index * session) / held, price, 1 + (index % 5), index % 2);
      }
      return buffer;
    };
    const live = filled();
    const shown = candles.slice(displayed);
    bench(
      'one trade more',
      () => {
        // The last millisecond of the last candle, so the buffer stays in order of time. It grows
        // by one trade with each iteration.
        live.add(session - 1, shown[displayed - 1].c, 1, 0);
        chartFootprint(shown, oneMinute, live, 0.25);
      },
      options,
    );

    // A buffer of its own, since `live` has grown by the trades added above.
    const dragged = filled();
    let step = 0;
    bench(
      'dragged by one candle',
      () => {
        // Swings between 210 and 0 so that neighbouring calls differ by one candle, also where the
        // count wraps: step 419 gives 209 and step 420 gives 210. The window never leaves
        // `candles`.
        const back = Math.abs((step++ % displayed) - displayed / 2);
        chartFootprint(candles.slice(displayed - back, 2 * displayed - back), oneMinute, dragged, 0.25);
      },
      options,
    );

    // Worked out once, so that the bubbles' time holds their layout alone.
    const rows = chartFootprint(shown, oneMinute, filled(), 0.25);
    const low = Math.min(...shown.map(({ l }) => l));
    const high = Math.max(...shown.map(({ h }) => h));
    const geometry = {
      x: (index: number) => 3 * index,
      y: (price: number) => (600 * (high - price)) / (high - low),
      spacing: 3,
      left: 0,
      right: 3 * displayed,
      top: 0,
      bottom: 600,
    };
    bench('bubbles', () => void layoutVolumeBubbles(rows, geometry), options);
  });
}
