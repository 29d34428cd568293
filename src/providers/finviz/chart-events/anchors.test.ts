/*
 * Checks where corporate events land under the candles, how their markers share two rows, which
 * events a replay may show, and how ratings and earnings are toned. Small helpers build bars and
 * events from New York clock times, and the placement tests turn pixels back into bar counts so
 * that the expected numbers can be worked out by hand. The later tests call the filter and the
 * tone functions directly, without a chart.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../../market-time/types';
import { type FinvizEvent, finvizEvent } from '../events/event';
import { finvizAnalystGroupTone, finvizAnalystTone } from './analyst-tone';
import { finvizChartAnchors, finvizMarkerLaneCount } from './anchors';
import { availableFinvizEvents } from './available-events';
import { finvizEarningsSurprise } from './earnings-tone';

/**
 * The offset is fixed at winter time, so a date after the clocks change in March would come out an
 * hour off.
 */
const newYork = (text: string) => Date.parse(`${text}-05:00`);
const bar = (text: string): Bar => ({ time: newYork(text), o: 1, h: 1, l: 1, c: 1 });
/**
 * The date is cut from the same text as the time, because an event whose time falls on another New
 * York date counts as untimed.
 */
const at = (text: string) => ({
  date: text.slice(0, 10),
  time: newYork(text),
  timePrecision: 'minute' as const,
});
/**
 * Later than the 17:30 event below, which would otherwise be skipped as still to come.
 */
const now = newYork('2026-03-05T18:30');

/** Where events stand, counted in bars. */
function places(key: string, minutes: number, bars: string[], events: FinvizEvent[], options = {}) {
  // With the left edge at 0 and 1000 pixels a bar, x / 1000 is the place in bars, and markers a
  // bar apart never merge.
  const axis = { frame: { key, minutes }, bars: bars.map(bar), left: 0, spacing: 1000 };
  return finvizChartAnchors(axis, events, now, options).map(({ x, betweenBars }) => [x / 1000, betweenBars]);
}

const earnings = (moment: Parameters<typeof finvizEvent>[2]) => finvizEvent('earnings', 'AAPL', moment);

test('on the daily chart an event stands in the trading day of its date', () => {
  // Each bar begins at 18:00 of the evening before.
  const days = ['2026-03-02T18:00', '2026-03-03T18:00', '2026-03-04T18:00'];
  // The second bar closes on 4 March, so the event gets its middle: (1 + 1 + 1) / 2 = 1.5.
  expect(places('1d', 1440, days, [earnings({ date: '2026-03-04' })])).toEqual([[1.5, false]]);
  // The last bar has ended by 17:30 but belongs to that date, so the event goes to its right edge,
  // 2 + 1.
  expect(places('1d', 1440, days, [earnings(at('2026-03-05T17:30'))])).toEqual([[3, true]]);
  const [[inside]] = places('1d', 1440, days, [earnings(at('2026-03-03T10:00'))]);
  // 10:00 is 16 hours after the bar's start at 18:00, in a trading day of 23 hours.
  expect(inside).toBeCloseTo(16 / 23, 2);
  expect(places('1d', 1440, days, [earnings({ date: '2026-01-05' })])).toEqual([]);
});

test('between two candles an event stands on their edge', () => {
  const bars = ['2026-03-04T15:55', '2026-03-05T09:30', '2026-03-05T09:35'];
  expect(places('5m', 5, bars, [earnings(at('2026-03-05T07:00'))])).toEqual([[1, true]]);
  // A date without a time takes the middle of that day's bars, here 1 and 2: (1 + 2 + 1) / 2 = 2.
  expect(places('5m', 5, bars, [earnings({ date: '2026-03-05' })])).toEqual([[2, false]]);
  const opening = bars.slice(1);
  // No bar stands before 07:00 to share an edge with, so the event is dropped unless the equity
  // session lets it stand at the 09:30 opening.
  expect(places('5m', 5, opening, [earnings(at('2026-03-05T07:00'))])).toEqual([]);
  expect(places('5m', 5, opening, [earnings(at('2026-03-05T07:00'))], { equitySession: true })).toEqual([
    [0, true],
  ]);
});

test('markers take two rows, and what finds no room joins its most similar neighbour', () => {
  const bars = Array.from({ length: 40 }, (_, i) => `2026-03-05T10:${String(i).padStart(2, '0')}`);
  const events = [0, 1, 2, 3].map(i =>
    finvizEvent(i === 1 ? 'earnings' : 'rating', `S${i}`, at(`2026-03-05T10:0${i}`)),
  );
  // At 9 pixels a bar the markers fall at 0, 9, 18 and 27, while a row needs 26 between two. The
  // third fits in neither row and joins the first, also a rating; that one stays at 0, so the
  // fourth has room again.
  const axis = { frame: { key: '1m', minutes: 1 }, bars: bars.map(bar), left: 0, spacing: 9 };
  const groups = finvizChartAnchors(axis, events, now);
  expect(
    groups.map(({ lane, kind, aggregated, events: { length } }) => [lane, kind, aggregated, length]),
  ).toEqual([
    [0, 'rating', true, 2],
    [1, 'earnings', undefined, 1],
    [0, 'rating', undefined, 1],
  ]);
  expect(finvizMarkerLaneCount(groups)).toBe(2);
});

test('companies that surprised in the same way share a marker, the others have their own', () => {
  const surprise = (symbol: string, epsActual: number) =>
    finvizEvent('earnings', symbol, { date: '2026-03-05' }, { epsActual, epsEstimate: 1 });
  const axis = { frame: { key: '1m', minutes: 1 }, bars: [bar('2026-03-05T10:00')], left: 0, spacing: 9 };
  const groups = finvizChartAnchors(axis, [surprise('A', 2), surprise('B', 3), surprise('C', 0)], now);
  // Both markers have the same x, so their ids decide the order, and "bear" sorts before "bull".
  expect(groups.map(({ tone, lane, events }) => [tone, lane, events.length])).toEqual([
    ['bear', 0, 1],
    ['bull', 1, 2],
  ]);
});

test('a replay shows no event that was still to come', () => {
  const events = [
    finvizEvent('rating', 'DONE', at('2026-03-05T10:00')),
    finvizEvent('rating', 'LATER', at('2026-03-05T12:00')),
    finvizEvent('rating', 'TODAY', { date: '2026-03-05' }),
    finvizEvent('rating', 'KNOWN', { date: '2026-03-05' }, { knownAt: newYork('2026-03-05T09:00') }),
    finvizEvent('dividend', 'PAYS', { date: '2026-03-05' }),
    finvizEvent('rating', 'MEAN', { date: '2026-03-04' }, { ratingKind: 'consensus', rating: 2 }),
    finvizEvent('earnings', 'NEXT', { date: '2026-03-09' }),
    finvizEvent('earnings', 'bad', { date: '2026-02-30' }),
  ];
  const symbols = (replay: boolean) =>
    availableFinvizEvents(events, newYork('2026-03-05T11:00'), { replay }).map(({ symbol }) => symbol);
  // TODAY is left out because a rating without a time may have come after 11:00; KNOWN has a
  // moment of its own, and a dividend counts from the start of its day.
  expect(symbols(true).sort()).toEqual(['DONE', 'KNOWN', 'PAYS']);
  // Outside a replay just the impossible date, 30 February, is dropped; LATER and NEXT remain, and
  // finvizChartAnchors skips them itself.
  expect(symbols(false)).toHaveLength(7);
});

test.each([
  [{ action: 'Downgrade', recommendation: 'Buy' }, 'bear'],
  [{ action: 'Reiterated', recommendation: 'Sector-Outperform' }, 'bull'],
  [{ action: 'Initiated', recommendation: 'Hold' }, 'neutral'],
  [{ ratingKind: 'consensus', action: 'Upgrade' }, 'neutral'],
] as const)('the rating %o reads %s', (facts, tone) => {
  expect(finvizAnalystTone(finvizEvent('rating', 'A', { date: '2026-03-05' }, facts))).toBe(tone);
});

test('analysts who disagree are mixed', () => {
  const steps = ['Upgrade', 'Reiterated', 'Downgrade'].map(action =>
    finvizEvent('rating', 'A', { date: '2026-03-05' }, { action }),
  );
  expect(finvizAnalystGroupTone(steps)).toBe('mixed');
  // A reiteration without a grade is neutral and doesn't weaken the upgrade beside it.
  expect(finvizAnalystGroupTone(steps.slice(0, 2))).toBe('bull');
});

test.each([
  [{ epsActual: 2, epsEstimate: 1, revenueActual: 5, revenueEstimate: 5 }, 'bull'],
  [{ epsActual: 2, epsEstimate: 1, revenueActual: 4, revenueEstimate: 5 }, 'mixed'],
  [{ epsActual: -1, epsEstimate: -2 }, 'bull'],
  [{ epsActual: 2 }, 'unknown'],
])('earnings of %o are %s', (facts, tone) => {
  expect(finvizEarningsSurprise(finvizEvent('earnings', 'A', { date: '2026-03-05' }, facts)).tone).toBe(tone);
});
