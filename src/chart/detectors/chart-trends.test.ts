/*
 * Checks trend lines in two steps: `trendLineAnchors` finds the line through two swings of closed
 * candles, and `chartTrendLines` places it as segments among the displayed candles. The first half
 * uses one-minute candles and covers clipping at the view's edges and the moment a swing is
 * confirmed. The second half uses five-minute candles before a weekend, to show that a line
 * advances per candle and not per hour of clock time.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';
import type { BarReader } from '../indicators/closed-study';
import { chartTrendLines, trendLineAnchors, trendLineOverlay } from './chart-trends';

/** Swing highs at bars 2 and 6 (10, 14), and only one swing low. */
const closed: Bar[] = [5, 7, 10, 7, 4, 8, 14, 9, 8].map((price, index) => ({
  time: index * minute,
  o: price,
  h: price,
  l: price,
  c: price,
}));
/**
 * The prices are arbitrary, since displayed candles matter to a trend line only through their
 * times.
 */
const bar = (index: number): Bar => ({ time: index * minute, o: 8, h: 8, l: 8, c: 8 });
/**
 * `endTime` is compared with a candle's start and is inclusive. `count` must be at least 1,
 * because `slice(-0)` would return everything.
 */
const readBars: BarReader = (source, count, endTime = Infinity) =>
  [...source.closed, ...(source.current ? [source.current] : [])]
    .filter(({ time }) => time <= endTime)
    .slice(-count);

/**
 * The chart's own unit is 1m, so the line comes from `source` and the map of other units can stay
 * empty. The default source is a new object on each call.
 */
function lines(displayed: Bar[], cutoff = Infinity, source: BarSeries = { closed, revision: 0 }) {
  const selection = { '1m': [trendLineOverlay] };
  return chartTrendLines(displayed, new Map(), selection, source, '1m', cutoff, readBars);
}

test('the line goes through the last two swings of a side', () => {
  const [highs, ...others] = trendLineAnchors(closed);
  expect(others).toEqual([]);
  expect(highs).toMatchObject({ field: 'h', first: closed[2], second: closed[6], direction: 1 });
  // Candle 8 is six steps after the first swing and the swings are four apart, so the price is 10
  // + 4 * 6 / 4 = 16.
  expect(highs.priceAt(8 * minute)).toBeCloseTo(16);
});

// A segment holds x1, price1, x2, price2 and whether it is projected, with x counted from the
// first displayed candle. In a view from candle 4, the second swing at candle 6 lies at place 2
// and the line enters at 12. The last row has no segments: its view ends on the first swing, where
// the line has no length yet.
test.each([
  {
    name: 'both swings in view',
    from: 0,
    to: 8,
    segments: [
      [2, 10, 6, 14, false],
      [6, 14, 8, 16, true],
    ],
  },
  {
    name: 'the first swing left of the view',
    from: 4,
    to: 8,
    segments: [
      [0, 12, 2, 14, false],
      [2, 14, 4, 16, true],
    ],
  },
  { name: 'the second swing on the last candle', from: 0, to: 6, segments: [[2, 10, 6, 14, false]] },
  { name: 'both swings left of the view', from: 8, to: 10, segments: [[0, 16, 2, 18, true]] },
  { name: 'a view that ends before the line starts', from: 0, to: 2 },
])('on the chart: $name', ({ from, to, segments }) => {
  const displayed = Array.from({ length: to - from + 1 }, (_, index) => bar(from + index));
  expect(lines(displayed)).toEqual(
    segments ? [{ field: 'h', label: '1 min', color: '#5a8bff', segments }] : [],
  );
});

// The high at candle 6 is confirmed by candle 8, which ends at minute 9. A millisecond earlier
// only one swing high is known, and one gives no line.
test('a swing counts from the close that confirms it', () => {
  const displayed = closed;
  expect(lines(displayed, 9 * minute)).toHaveLength(1);
  expect(lines(displayed, 9 * minute - 1)).toEqual([]);

  // While candle 8 is still forming it confirms nothing, even at a cutoff equal to its end. The
  // slice is a copy, so the push below leaves the shared `closed` as it is.
  const source: BarSeries = { closed: closed.slice(0, 8), current: closed[8], revision: 0 };
  expect(lines(displayed, 9 * minute, source)).toEqual([]);
  source.closed.push(source.current!);
  source.current = undefined;
  source.revision++;
  expect(lines(displayed, 9 * minute, source)).toHaveLength(1);
});

/** Candles of five minutes that end on a Friday at 17:00; their lows rise by 3 points from swing to swing. */
const friday = Date.parse('2026-03-06T17:00-05:00');
/**
 * The offsets differ because American summer time begins that Sunday, which makes the pause
 * exactly 48 hours.
 */
const sunday = Date.parse('2026-03-08T18:00-04:00');
/**
 * The highs are all 10, so only the lows swing: 4 at candle 2 and 7 at candle 5, a rise of one
 * point per candle.
 */
const beforeWeekend: Bar[] = [9, 8, 4, 8, 9, 7, 9, 10, 9].map((price, index) => ({
  time: friday - (9 - index) * 5 * minute,
  o: price,
  h: 10,
  l: price,
  c: price,
}));

// Each row holds the time asked, the start of the next candle and the price. Two minutes before
// the Friday close, the line is 3/5 through candle 8: 4 + 6.6 = 10.6. It reaches 11 at the close,
// keeps that until the market opens, and then moves on from there.
test('a line moves with its candles and stands still while the market is closed', () => {
  const [lows] = trendLineAnchors(beforeWeekend);
  expect(lows).toMatchObject({ field: 'l', first: beforeWeekend[2], second: beforeWeekend[5] });
  const forming = friday - 5 * minute;
  const asked = [
    [friday - 2 * minute, forming, 10.6],
    [friday, forming, 11],
    [friday + 20 * 60 * minute, forming, 11],
    [sunday, sunday, 11],
    [sunday + 2 * minute, sunday, 11.4],
    [sunday + 2 * minute, undefined, 11.4],
    // The market opened a day later than usual.
    [sunday + 1440 * minute, sunday + 1440 * minute, 11],
  ] as const;
  // Rounding to nine decimals removes floating-point noise before the exact comparison.
  expect(asked.map(([time, next]) => +lows.priceAt(time, next).toFixed(9))).toEqual(asked.map(row => row[2]));
});

// `from` is how many minutes before the Friday close the view starts. On 15m that gives three
// candles before the weekend and one after it.
test.each([
  { name: '1m', minutes: 1, from: 20, count: 23 },
  { name: '5m', minutes: 5, from: 45, count: 10 },
  { name: '15m', minutes: 15, from: 45, count: 4 },
])(
  'on a chart of $name a line has the price that it has at each candle’s start',
  ({ minutes, from, count }) => {
    const displayed = Array.from({ length: count }, (_, index): Bar => {
      const time = friday + (index * minutes - from) * minute;
      // Times from the close on are moved to the Sunday opening, so the displayed candles skip the
      // weekend.
      return { ...bar(0), time: time < friday ? time : sunday + time - friday };
    });
    // The forming candle supplies the start of the next bar, which is why the expected prices
    // below are asked with `sunday`.
    const current = { ...bar(0), time: sunday };
    const source: BarSeries = { closed: beforeWeekend, current, revision: 0 };
    const selection = { '5m': [trendLineOverlay] };
    const [{ segments }] = chartTrendLines(
      displayed,
      new Map([['5m', source]]),
      selection,
      source,
      `${minutes}m`,
      displayed.at(-1)!.time,
      readBars,
    );
    const [lows] = trendLineAnchors(beforeWeekend);
    // On 15m the second swing falls between two candles, at place 1.67, so prices are interpolated
    // from a fractional x1.
    const [x1, start, x2, end] = segments.at(-1)!;
    const priceAt = (place: number) => start + ((end - start) * (place - x1)) / (x2 - x1);
    const projected = displayed.map((_, place) => place).filter(place => place >= x1);
    // Without this check, the loop could pass with nothing to compare.
    expect(projected.length).toBeGreaterThan(1);
    for (const place of projected)
      expect(priceAt(place)).toBeCloseTo(lows.priceAt(displayed[place].time, sunday), 9);
  },
);
