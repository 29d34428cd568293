/*
 * Checks the zones and structure marks drawn on a chart, from the rules for single swings up to
 * what `chartZones` returns for a whole series. Small hand-written histories fix the exact marks,
 * while random ones compare two ways of reaching the same result. Several tests change or re-query
 * one series object, so that results kept from an earlier question would show.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { frames } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { chartZones, structureLiquidity, zoneKinds } from './chart-zones';

/**
 * This is a frame and not a duration; times below are written in milliseconds.
 */
const minute = frames.find(({ key }) => key === '1m')!;
const all = { '1m': [...zoneKinds] };

/** Bars that close where they are told, with wicks where given. */
const bars = (...prices: (number | [h: number, l: number, c: number])[]): Bar[] =>
  prices.map((price, time) => {
    // A lone number gives a candle without wicks. Times are plain candle numbers, so `end: 5` in a
    // mark means candle 5.
    const [h, l, c] = Array.isArray(price) ? price : [price, price, price];
    return { time, o: c, h, l, c };
  });

// The high of 5 at candle 2 is swept by a wick to 6 that closes back at 1. The second wick, to 7,
// adds no mark, but a close at 8 still breaks the level.
test('a swing is swept once, may break later, and is open liquidity until then', () => {
  const rise = [1, 2, 5, 2, 1];
  const marks = (...prices: Parameters<typeof bars>) => structureLiquidity(bars(...rise, ...prices));
  expect(marks()).toEqual([{ kind: 'BSL', time: 2, price: 5, bullish: true }]);
  const sweep = { kind: 'Liquidity Sweeps', liquidity: 'BSL', time: 2, end: 5, price: 5, bullish: false };
  expect(marks([6, 1, 1], [7, 1, 1])).toEqual([sweep]);
  expect(marks([6, 1, 1], 8)).toEqual([sweep, { kind: 'BOS', time: 2, end: 6, price: 5, bullish: true }]);
});

// The close at 6 breaks the high of 5 with no earlier direction to oppose, so it is a BOS. The
// fall to 0 breaks the low of 1 against that rise, a CHoCH, and -1 then continues downward through
// 0. The high of 7 is never reached again and stays open.
test('the first break against the market changes its character, the next one continues', () => {
  const marks = structureLiquidity(bars(1, 2, 5, 2, 1, 2, 6, 7, 6, 0, 1, 2, -1));
  expect(marks.map(({ kind, bullish, price }) => [kind, bullish, price])).toEqual([
    ['BOS', true, 5],
    ['CHoCH', false, 1],
    ['BOS', false, 0],
    ['BSL', true, 7],
  ]);
});

function series(closed: Bar[], rest: Partial<BarSeries> = {}): BarSeries {
  return { closed, revision: 0, ...rest };
}

test('zones at a time know no candle that ends later, whatever was asked before', () => {
  const closed = randomBars(900);
  // Archive and closed candles share candles 300 to 399, which must count once: the result has to
  // equal that of one unbroken list.
  const source = series(closed.slice(300), { chartArchive: closed.slice(0, 400) });
  const zonesOf = (shown: BarSeries, through: number) =>
    chartZones([{ frame: minute, source: shown }], all, through);
  const latest = zonesOf(source, Number.POSITIVE_INFINITY);
  // Guards against an empty comparison: the history must produce more than five sorts of zone.
  expect(new Set(latest.map(zone => ('tag' in zone ? zone.tag : zone.kind))).size).toBeGreaterThan(5);
  // The counts cover no candle, too few, a cutoff inside the archive, one beyond it, and the last
  // two closes.
  for (const count of [0, 2, 250, 600, 899, 900]) {
    const through = count ? closed[count - 1].time + 60_000 : closed[0].time;
    expect(zonesOf(source, through)).toEqual(zonesOf(series(closed.slice(0, count)), through));
  }
  // Asking again for the newest state shows that the earlier cutoffs left nothing behind.
  expect(zonesOf(source, Number.POSITIVE_INFINITY)).toEqual(latest);
});

test('a new closed candle and the forming one count at once', () => {
  const closed = bars(10, [13, 10, 13], [14, 12, 14]).map((bar, index) => ({ ...bar, time: index * 60_000 }));
  const source = series(closed);
  const gaps = () => chartZones([{ frame: minute, source }], { '1m': ['FVG'] }, 300_000);
  // The gap lies between the first candle's high of 10 and the third one's low of 12.
  expect(gaps()).toEqual([
    { tag: 'FVG', index: 1, time: 60_000, low: 10, high: 12, bullish: true, unit: '1 min' },
  ]);
  // The low of 10 fills the whole gap. The candle counts while it ends by the cutoff of 300,000; a
  // `lastTime` one millisecond later excludes it and the gap returns.
  source.current = { time: 180_000, o: 14, h: 14, l: 10, c: 11 };
  expect(gaps()).toEqual([]);
  source.current.lastTime = 300_001;
  expect(gaps()).toHaveLength(1);

  source.current = undefined;
  // The array grows in place and `revision` stays 0, yet the new candle must count.
  source.closed.push({ time: 180_000, o: 14, h: 14, l: 9, c: 11 });
  expect(gaps()).toEqual([]);
});

// All three start times equal the cutoff, so only their order in the list can tell the candles
// apart.
test('100-tick candles that start in the same millisecond all count', () => {
  const tick: Frame = { key: 'tick', label: '100 ticks' };
  const closed = bars(10, [13, 10, 13], [14, 12, 14]).map(bar => ({ ...bar, time: 5 }));
  const zones = chartZones([{ frame: tick, source: series(closed) }], { tick: ['FVG'] }, 5);
  expect(zones).toMatchObject([{ low: 10, high: 12, unit: '100 ticks' }]);
});

test('only the newest structure marks are kept, open levels among them', () => {
  const source = series(randomBars(420));
  const marks = chartZones(
    [{ frame: minute, source }],
    { '1m': ['BOS', 'CHoCH', 'Liquidity Sweeps', 'BSL', 'SSL'] },
    Infinity,
  );
  // `slice(-18)` would also accept a shorter list, so the length is checked on its own.
  expect(marks).toHaveLength(18);
  expect(marks).toEqual(
    structureLiquidity(source.closed)
      .slice(-18)
      .map(mark => ({ ...mark, unit: '1 min' })),
  );
});
