/*
 * Fills a live market with 101 one-minute bars split over archive, closed list and current bar,
 * then reads its unit card.
 */
import { expect, test } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import { readMiniTimeframe } from './unit-view';

const minute = 60_000;
const barAt = (n: number) => ({ time: n * minute, o: 10, h: 11, l: 9, c: 10 });

test('a unit card is filled from older bars, cut where the chart looks, and copied only after a change', () => {
  const state = createLiveState('zirivez');
  state.contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  const current = barAt(100);
  const chartArchive = Array.from({ length: 98 }, (_, n) => barAt(n));
  Object.assign(state.series.get('1m')!, { closed: [barAt(98), barAt(99)], current, chartArchive });
  const read = (end?: number) => readMiniTimeframe(state, '1m', 100.5 * minute, end)!.bars;

  const first = read();
  // Bars 0 to 100 exist and a card keeps 60 of them, hence 41 to 100.
  expect([first.length, first[0].time, first[59].time]).toEqual([60, 41 * minute, 100 * minute]);
  expect(read()).toBe(first);
  current.c = 11;
  expect([first[59].c, read()[59].c]).toEqual([10, 11]);
  // Bar 99 ends at minute 100, after 99.5, so bar 98 is the last.
  expect(read(99.5 * minute).at(-1)?.time).toBe(98 * minute);
});
