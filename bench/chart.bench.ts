/*
 * Measures how long the chart takes to draw generated candles, with its layers together and one by
 * one. The candles, the market and the inputs are built once while the file loads; a benchmark
 * then repeats only the drawing, in the first group with one more trade each time. All inputs
 * share one market object, so whatever is set on it holds for every benchmark.
 */
import { bench, describe } from 'vitest';
import { createChart } from '../src/chart/chart';
import { createMemo } from '../src/chart/chart-input';
import { createChartView } from '../src/chart/chart-view';
import { overlayKinds } from '../src/chart/controls/overlay-kinds';
import { curvesLayer } from '../src/chart/layers/curves';
import { figuresLayer } from '../src/chart/layers/figures';
import { guidesLayer } from '../src/chart/layers/guides';
import { levelsLayer } from '../src/chart/layers/levels';
import { regressionsLayer } from '../src/chart/layers/regressions';
import { structureLayer } from '../src/chart/layers/structure';
import { trendsLayer } from '../src/chart/layers/trends';
import { volumeLayer } from '../src/chart/layers/volume';
import { zonesLayer } from '../src/chart/layers/zones';
import { recordingCanvas } from '../src/chart/recording-canvas.fixture';
import type { ChartInput, ChartLayer, OverlayChoice } from '../src/chart/types';
import { createLiveState } from '../src/feeds/market-state';
import { createVolumeTradeBuffer } from '../src/feeds/trade-buffer';
import type { TradeBuffer } from '../src/feeds/types';
import { randomBars } from '../src/market-time/candles/random-bars.fixture';
import { frames, indicatorFrames } from '../src/market-time/time/frames';
import type { BarSeries, Frame } from '../src/market-time/types';

// The canvas only takes notes: these are the costs of the chart's own code, without the pixels.
globalThis.document ??= { getElementById: () => null } as unknown as Document;
const minute = 60_000;
/**
 * Half past the minute: the candle of 11:00 is still forming and 30 seconds old.
 */
const now = Date.parse('2026-03-05T11:00:30-05:00');
const unit = frames.find(({ key }) => key === '1m')!;
const market = createLiveState('zirivez');
market.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };

function unitSeries({ key, minutes, days = 5 }: Frame, seed: number): BarSeries {
  // A tick candle is taken as 6 seconds long; a unit without minutes counts its days, or five when
  // it names none.
  const length = (key === 'tick' ? 0.1 : (minutes ?? days * 1440)) * minute;
  // Starts are rounded down to whole multiples of the length since the Unix epoch, not to the
  // opening of a session.
  const start = Math.floor(now / length) * length;
  // Of the 421 candles, the first 420 are closed and the last one, which contains now, is the
  // current one.
  const bars = randomBars(421, { seed }).map((bar, index) => {
    const time = start - (420 - index) * length;
    return { ...bar, time, endTime: time + length };
  });
  return { closed: bars.slice(0, -1), current: bars[420], revision: 1 };
}

/**
 * Each unit has its own seed, so the units do not all repeat the same candles.
 */
const series = new Map(indicatorFrames.map((frame, seed) => [frame.key, unitSeries(frame, seed + 1)]));
for (const [key, { closed, current }] of series) {
  // The market does not have to hold every unit. Where it does, its own object is filled in place,
  // so references to it stay valid.
  const live = market.series.get(key);
  if (live) Object.assign(live, { closed, current });
}
const source = series.get(unit.key)!;

/**
 * The current candle counts as one of those shown: 60 means 59 closed ones and the forming one.
 * The memo belongs to the input, and a benchmark draws the same input over and over, so layers can
 * find again what they kept there.
 */
function drawing(count: number, overlays: OverlayChoice, trades?: TradeBuffer): ChartInput {
  // This replaces the trades of the shared market, also for inputs built earlier. The first group
  // therefore puts its own buffer back before each draw.
  market.volumeTrades = trades;
  return {
    market,
    contract: market.contract,
    source,
    bars: [...source.closed, source.current!].slice(-count),
    unitKey: unit.key,
    unit,
    now,
    cutoff: now,
    live: true,
    replay: false,
    last: { price: source.current!.c, time: now },
    tickSize: 0.25,
    equity: false,
    readOnly: false,
    volume: true,
    overlays,
    series,
    levelSources: indicatorFrames
      .filter(({ key }) => overlays[key])
      .map(frame => ({ frame, bar: series.get(frame.key)!.current!, kinds: overlays[frame.key] })),
    memo: createMemo(),
  };
}

function chartWith(layers: readonly ChartLayer[], height = 700) {
  const { canvas, calls } = recordingCanvas(1200, height);
  const chart = createChart({ canvas, view: createChartView(() => {}) });
  for (const layer of layers) chart.layer(layer);
  return (input: ChartInput) => {
    // The recorded calls are dropped before each draw; otherwise the list would grow with every
    // repetition and weigh on the times.
    calls.length = 0;
    chart.draw(input);
  };
}

const bubbles = () =>
  volumeLayer({ view: createChartView(() => {}), footprint: () => false, bubbles: () => true });
/**
 * These are builders rather than layers, so each chart gets fresh ones and nothing that a layer
 * keeps passes from one benchmark to another.
 */
const technical: Record<string, () => ChartLayer> = {
  levels: levelsLayer,
  zones: zonesLayer,
  curves: curvesLayer,
  regressions: () => regressionsLayer(() => indicatorFrames.map(({ key }) => key)),
  guides: () => guidesLayer(() => ({ supports: {}, medians: {} })),
  trends: trendsLayer,
  structure: () =>
    structureLayer(() => ({ visible: true, left: 5, right: 5, labels: ['HH', 'HL', 'LH', 'LL'] })),
  figures: () => figuresLayer(() => undefined),
};

/** Fills a buffer with the trades of the last candles. */
function tradesOf(count: number): TradeBuffer {
  const trades = createVolumeTradeBuffer();
  for (let index = 0; index < count; index++) {
    // Trades lie 8 ms apart and end 8 ms before now: 300,000 of them cover 40 minutes, which still
    // fits in 60 candles of a minute.
    const time = now - (count - index) * 8;
    const bar = source.closed.findLast(candle => candle.time <= time) ?? source.closed[0];
    const ticks = Math.round((bar.h - bar.l) / 0.25);
    // Prices jump by 7 ticks and wrap within the candle. With a range of 10 ticks, trade 3 lands
    // on 21 % 11 = 10, the high, and trade 4 on 6. The added one lets the high be reached and
    // avoids a remainder by zero in a flat candle.
    trades.add(time, bar.l + 0.25 * ((index * 7) % (ticks + 1)), 1 + (index % 5), index % 2);
  }
  return trades;
}

describe('60 candles with what the chart shows at first', () => {
  const day: OverlayChoice = { '1d': ['High / Low', 'Fibo'] };
  for (const held of [1000, 30_000, 300_000]) {
    const { regressions: _, structure: __, ...usual } = technical;
    const draw = chartWith([...Object.values(usual).map(build => build()), bubbles()]);
    const trades = tradesOf(held);
    const input = drawing(60, day, trades);
    // The number in the name is what the buffer is given at the outset; every repetition adds a
    // trade to it.
    bench(`one more trade, ${held} held`, () => {
      trades.add(now, source.current!.c, 1, 0);
      market.volumeTrades = trades;
      draw(input);
    });
  }
});

for (const [name, count, units] of [
  ['60 candles, everything on for one unit', 60, [unit]],
  ['420 candles, everything on for all units', 420, indicatorFrames],
] as const) {
  const overlays = Object.fromEntries(units.map(({ key }) => [key, [...overlayKinds]]));
  describe(name, () => {
    // The first entry has no builder and draws a chart without layers, which is the share to
    // subtract from the other rows.
    for (const [layer, build] of [['candles alone', undefined], ...Object.entries(technical)] as const) {
      const draw = chartWith(build ? [build()] : []);
      const input = drawing(count, overlays);
      bench(layer, () => draw(input));
    }
  });
}
