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
const bar = (index: number): Bar => ({ time: index * minute, o: 8, h: 8, l: 8, c: 8 });
const readBars: BarReader = (source, count, endTime = Infinity) =>
  [...source.closed, ...(source.current ? [source.current] : [])]
    .filter(({ time }) => time <= endTime)
    .slice(-count);

function lines(displayed: Bar[], cutoff = Infinity, source: BarSeries = { closed, revision: 0 }) {
  const selection = { '1m': [trendLineOverlay] };
  return chartTrendLines(displayed, new Map(), selection, source, '1m', cutoff, readBars);
}

test('the line goes through the last two swings of a side', () => {
  const [highs, ...others] = trendLineAnchors(closed);
  expect(others).toEqual([]);
  expect(highs).toMatchObject({ field: 'h', first: closed[2], second: closed[6], direction: 1 });
  expect(highs.priceAt(8 * minute)).toBeCloseTo(16);
});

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

test('a swing counts from the close that confirms it', () => {
  const displayed = closed;
  expect(lines(displayed, 9 * minute)).toHaveLength(1);
  expect(lines(displayed, 9 * minute - 1)).toEqual([]);

  const source: BarSeries = { closed: closed.slice(0, 8), current: closed[8], revision: 0 };
  expect(lines(displayed, 9 * minute, source)).toEqual([]);
  source.closed.push(source.current!);
  source.current = undefined;
  source.revision++;
  expect(lines(displayed, 9 * minute, source)).toHaveLength(1);
});
