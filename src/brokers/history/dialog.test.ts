/*
 * Checks the dialog's pure helpers with plain numbers, without a page or relay: the dates given to
 * daily bars, the slice of bars in view, and the ends of pages.
 */
import { expect, test } from 'vitest';
import { calendarDay as day } from '../../market-time/time/clock';
import { archiveView, dateEnd, downloadText, newerPageEnd } from './dialog';

const monday = Date.parse('2026-03-09T00:00Z');
const bar = (time: number) => ({ time, o: 1, h: 1, l: 1, c: 1 });

test('days keep their own date, though New York is still on the evening before', () => {
  const bars = [0, 1, 2].map(index => bar(monday + index * day));
  expect(archiveView({ bars }, '1d', 1)).toMatchObject({
    caption: '9 mars 2026 au 10 mars 2026',
    showDates: true,
  });
  expect(downloadText('1d', { count: 3, complete: true, oldest: monday })).toMatch(/jusqu’au 9 mars 2026$/);
  // The page that ends with Monday leaves Tuesday out.
  expect(dateEnd('1d', monday)).toBe(monday + day);
  expect(dateEnd('5m', monday)).toBe(Date.parse('2026-03-10T00:00-04:00'));
});

test('a view holds 140 bars up to the slider and says when they are late', () => {
  const bars = Array.from({ length: 300 }, (_, index) => bar(monday + index * 60_000));
  const reach = (position: number) => archiveView({ bars, delayed: true }, '1m', position)!;
  // Position 299 is included, so the view runs from bar 160 to bar 299. At position 99 there are
  // only 100 bars to show.
  expect(reach(299).bars.map(({ time }) => (time - monday) / 60_000)).toEqual(
    Array.from({ length: 140 }, (_, index) => 160 + index),
  );
  expect(reach(99).bars).toHaveLength(100);
  expect(reach(99).caption).toMatch(/ NY · IBKR · différé$/);
  expect(archiveView({ bars: [] }, '1m', 0)).toBeUndefined();
});

test('the next newer page lies one page after the shown one', () => {
  // This page covers 10 of its period of 12, so the next one runs from 22 to 34. Without a period,
  // the page's own length of 10 is used: 20 + 10.
  expect(newerPageEnd({ before: 20, start: 10, period: 12 })).toBe(34);
  expect(newerPageEnd({ before: 20, start: 10 })).toBe(30);
  expect(newerPageEnd({ before: 20 })).toBeUndefined();
});
