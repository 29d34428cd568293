/*
 * Runs the whole feed against a faked clock, storage and network, and checks the 15-minute changes
 * that come out of it. Prices follow one straight line in time, so the right change is known at
 * any moment. `answer` serves both the quotes and the minute histories from that line and notes
 * each ticker asked for. The test moves the clock by hand, since the feed waits on timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { inNewYork, minute } from '../../market-time/time/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { rangeDay } from '../breadth/ranges';
import { createNasdaqFeed } from './feed';

const friday = Date.UTC(2026, 2, 6);
const opening = inNewYork(friday, 9 * 60 + 30);
/** A company whose minutes Finviz doesn't have. */
const unknown = 'ABNB';
const known = ndxConstituents.map(([symbol]) => symbol).filter(symbol => symbol !== unknown);
/** A price that rises by a dollar a minute. */
const priceAt = (time: number) => 100 + (time - opening) / minute;

let asked: string[] = [];

async function answer(address: string): Promise<Response> {
  const { pathname, searchParams } = new URL(address);
  const isExport = pathname.endsWith('/screener');
  // The histories come later than the quotes, so the feed holds a snapshot before the first
  // minutes arrive.
  await new Promise(done => setTimeout(done, isExport ? 300 : 5000));
  if (isExport) {
    const rows = ndxConstituents.map(([symbol]) => `${symbol},${priceAt(Date.now())},5,100`);
    return new Response(['Ticker,Price,Volume,Prev Close', ...rows].join('\n'));
  }
  const ticker = searchParams.get('ticker')!;
  asked.push(ticker);
  if (ticker === unknown) return new Response('', { status: 404 });
  // Whole minutes only: at 11:00:05 there are 90 bars, the last one beginning at 10:59 and closing
  // at 190.
  const times = Array.from(
    { length: Math.floor((Date.now() - opening) / minute) },
    (_, i) => opening + i * minute,
  );
  const [open, close] = [times.map(priceAt), times.map(time => priceAt(time + minute))];
  const date = times.map(time => time / 1000);
  return Response.json({ ticker, timeframe: 'i1', date, open, high: close, low: open, close });
}

beforeEach(() => {
  asked = [];
  // The clock is set first because `rangeDay` below reads it; the stored ranges must belong to the
  // faked Friday.
  vi.useFakeTimers({ now: inNewYork(friday, 11 * 60) });
  const { date: day } = rangeDay(Date.now());
  const ranges = Object.fromEntries(ndxConstituents.map(([symbol]) => [symbol, { day }]));
  vi.stubGlobal('chrome', {
    storage: {
      local: createMemoryArea({ finvizNasdaqRangeHistoryV1: { day, ranges } }),
      session: createMemoryArea({ finvizScreenerAccessV1: 'abcdef-012345' }),
    },
    permissions: { contains: async () => true },
  });
  vi.stubGlobal('fetch', answer);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the changes over some minutes are there from the first load on, for which each company is asked once', async () => {
  const feed = createNasdaqFeed({
    shown: () => true,
    mapPeriod: () => '15',
    say() {},
    changed() {},
    syncActions() {},
    earnings() {},
  });
  void feed.restore();
  await vi.advanceTimersByTimeAsync(3 * minute);
  for (let count = 0; count < 17; count++) {
    await vi.advanceTimersByTimeAsync(minute);
    // A missing change becomes NaN through `Number`, and NaN fails both bounds, so no company can
    // be absent unnoticed.
    const changes = known.map(symbol => feed.quotes.get(symbol)?.rollingReturns?.[15]?.changeUsd);
    expect(Math.min(...changes.map(Number))).toBeGreaterThanOrEqual(15);
    expect(Math.max(...changes.map(Number))).toBeLessThanOrEqual(16);
  }
  feed.stop();
  // `known` keeps the order of the roster, so this equality also needs the roster to be sorted by
  // symbol.
  expect(asked.filter(symbol => symbol !== unknown).toSorted()).toEqual(known);
});
