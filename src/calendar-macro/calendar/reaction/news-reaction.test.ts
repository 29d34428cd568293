/*
 * Checks the functions that pick, count and measure the candles around a publication, all on one
 * hand-made market. The candle builder gives each minute a fixed shape, so the expected figures
 * follow from the closes alone.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../../feeds/types';
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import {
  newsPublicationTime,
  newsReactionBounds,
  newsReactionLiveBars,
  newsReactionSummary,
} from './news-reaction';

const start = Date.parse('2026-03-06T13:30:00Z');
/**
 * Twenty seconds into a minute, so the window has to start at the rounded-down minute and not at
 * the publication itself.
 */
const publication = start + 20_000;
const bounds = newsReactionBounds(publication, 30);
const bar = (at: number, close: number): Bar => ({
  time: start + at * minute,
  o: close,
  h: close + 2,
  l: close - 1,
  c: close,
});
/**
 * The candle of minute 2 is still forming, with a last trade halfway through it.
 */
const market = (closed: Bar[], more = {}) =>
  ({
    contract: { name: 'MNQH6' },
    series: new Map([['1m', { closed, current: bar(2, 30), lastTradeTime: start + 2.5 * minute }]]),
    ...more,
  }) as unknown as MarketState;
const closed = [bar(-1, 10), bar(0, 12), bar(1, 15)];

test('the move is measured from the close before the publication, on closed candles only', () => {
  // Reference 10 is the close of minute -1; the highest high is 15 + 2, hence up 7. The lowest
  // low, 11, stays above 10, hence down 0. The forming close of 30 counts nowhere.
  const now = start + 2.6 * minute;
  const bars = newsReactionLiveBars(market(closed), bounds, publication, now);
  expect(newsReactionSummary(bars, publication, bounds, now)).toMatchObject({
    before: 1,
    after: 2,
    forming: true,
    reaction: { reference: 10, change: 5, up: 7, down: 0, range: 6 },
  });
  // Without the candle just before the publication's minute there is no reference, so no move is
  // given.
  const later = newsReactionLiveBars(market(closed.slice(1)), bounds, publication, now);
  expect(newsReactionSummary(later, publication, bounds, now).reaction).toBeUndefined();
});

test('nothing of the future is used, and no other market', () => {
  // The replay's clock beats the later asOf: only minutes -1 and 0 have closed by then.
  const replay = market(closed, { replayTime: start + minute });
  expect(newsReactionLiveBars(replay, bounds, publication, start + 9 * minute)).toHaveLength(2);
  const other = market(closed, { contract: { name: 'ESH6' } });
  expect(newsReactionLiveBars(other, bounds, publication, start + 3 * minute)).toEqual([]);
  expect(newsPublicationTime({ time: start, timeBasis: 'first-seen' })).toBeUndefined();
  expect(newsPublicationTime({ time: start, timeBasis: 'release' })).toBe(start);
});
