/*
 * Checks the ladder's calculations without a page: which rows are built, where levels and orders
 * fall, when a volume may be shown, and how typed prices and stops are judged. The fixture's
 * market trades at 100 with ticks of 0.25, so tick 400 is the price 100.
 */
import { expect, test } from 'vitest';
import { createDomSessionVolume } from '../../feeds/order-flow/dom-session-volume';
import { globexBounds } from '../../market-time/time/clock';
import { domStopMarketError } from '../stop-trigger';
import { ladderFrames } from './levels';
import { ladderMarket, now, ownOrder } from './market.fixture';
import { domRows, type RowOptions } from './model';
import { parseDomPrice } from './prices';
import { statusLine } from './status';
import { currentVolumeProfile, ladderVolume } from './volume';

const unit = (key: string) => ladderFrames.filter(frame => frame.key === key);

/**
 * 101 and 99 share the largest volume on purpose, so that the order of equal volumes can be
 * tested.
 */
function tradedMarket() {
  const market = ladderMarket();
  market.sessionVolume = createDomSessionVolume(0.25, undefined, now);
  market.sessionVolume.start(now - 5000);
  for (const [price, volume] of [
    [100, 5],
    [101, 9],
    [99, 9],
    [98, 1],
  ])
    market.sessionVolume.add(price, volume, now);
  return market;
}

// By default 100 rows stand on each side of 100, which gives 201 rows from 125 to 75. A maximum
// alone moves the block: 200 steps below 97.5 is 47.5. An order at 20 gets a row of its own
// outside the range, hence 42 rows instead of 41. Limits that contradict each other give no rows.
test.each<[RowOptions, number, number | undefined, number | undefined]>([
  [{}, 201, 125, 75],
  [{ maxPrice: 97.5 }, 201, 97.5, 47.5],
  [{ minPrice: 95, maxPrice: 105 }, 41, 105, 95],
  [{ minPrice: 101, maxPrice: 100 }, 0, undefined, undefined],
  [{ minPrice: 95, maxPrice: 105, orders: [ownOrder(20)] }, 42, 105, 20],
  [{ centerTick: 800, count: 3 }, 3, 200.25, 199.75],
])('the block of prices with %j', (options, count, top, bottom) => {
  const rows = domRows(ladderMarket(), now, options);
  expect([rows.length, rows[0]?.price, rows.at(-1)?.price]).toEqual([count, top, bottom]);
});

test('without a trade the block stands between the best quotes, and the page’s book replaces their sizes', () => {
  const market = ladderMarket();
  market.last = undefined;
  market.depth = {
    bid: new Map(),
    ask: new Map(),
    best: { bid: { tick: 399, size: 4 }, ask: { tick: 401, size: 6 } },
  };
  // The centre is tick 400, halfway between the quotes at 399 and 401. The page's book gives 60
  // where the feed had 6, and the bid of 4, which it does not list, stays.
  const rows = domRows(market, now, { count: 3, nativeBook: new Map([[401, { ask: 60 }]]) });
  expect(rows.map(row => [row.price, row.bidDepth, row.askDepth, row.last])).toEqual([
    [100.25, undefined, 60, false],
    [100, undefined, undefined, false],
    [99.75, 4, undefined, false],
  ]);
});

test('levels fall on their ticks; a distant one has a row unless the centre is locked', () => {
  const market = ladderMarket();
  // The high of 500 lies far outside the block from 125 to 75, so it shows whether distant levels
  // get rows.
  market.series.get('1m')!.current = { time: now - 30_000, o: 99, h: 500, l: 98, c: 100, v: 10 };
  const labels = (options: RowOptions) =>
    domRows(market, now, { frames: unit('1m'), ...options }).flatMap(row =>
      row.labels.map(label => [row.price, label]),
    );
  expect(labels({ indicator: 'high' })).toEqual([[500, '1 min · High']]);
  // Half of the way between 98 and 500 is 299.
  expect(labels({ indicator: 'fibo' })[2]).toEqual([299, '1 min · Fibo 50 %']);
  expect(labels({ indicator: 'vwap' })).toEqual([
    [232.75, '1 min · VWAP bougie ≈'],
    [232.75, 'VWAP Globex ≈'],
  ]);
  // With the centre locked, levels beyond the block get no row, so High, the two VWAPs and the
  // distant Fibonacci prices are missing.
  expect(labels({ locked: true })).toEqual([
    [100, '1 min · Mode ≈'],
    [99, '1 min · Open'],
    [98, '1 min · Low'],
  ]);
});

test('by volume the fullest prices come first, then those that hold an order', () => {
  const market = tradedMarket();
  const orders = [ownOrder(98, { quantity: 2 }), ownOrder(98, { id: 8 })];
  const rows = domRows(market, now, {
    byVolume: true,
    count: 2,
    orders,
    profile: currentVolumeProfile(market, now),
  });
  // The count of 2 leaves room for 101 and 99, the higher price first as their volumes are equal.
  // 98 is added for its orders, whose quantities sum to 2 + 1 = 3, while 100 with its volume of 5
  // is left out.
  expect(rows.map(row => [row.price, row.volume, row.buy])).toEqual([
    [101, 9, undefined],
    [99, 9, undefined],
    [98, 1, 3],
  ]);
});

test('no volume is shown for another session, in the daily break, or from a page reading that is old', () => {
  const market = tradedMarket();
  const { start, end } = globexBounds(now);
  expect(currentVolumeProfile(market, now, start)).toBeDefined();
  // A day is 86,400,000 milliseconds, so this asks for the session that opened a day earlier and
  // must not receive today's volume.
  expect(currentVolumeProfile(market, now, start - 86_400_000)).toBeUndefined();
  // Half an hour after the session's end falls in the daily break.
  expect(currentVolumeProfile(market, end + 1_800_000)).toBeUndefined();

  market.nativeOrderBook = {
    observedAt: now,
    rows: new Map([[400, { price: 100, bid: 1, ask: 1, volume: 70 }]]),
  };
  const line = (time: number) =>
    statusLine(market, ladderVolume(market, time, { native: true, estimates: false }));
  // A reading of the page counts for less than 4 seconds: it is used at 3999 milliseconds and
  // refused at 4000.
  expect(line(now + 3999)).toMatch(/^Volume affiché par VevozudU/);
  expect(line(now + 4000)).toBe('Volume VevozudU indisponible pour cette séance');
});

// Accepts a narrow space between thousands and either decimal sign, and rounds to the nearest
// tick: 1000.25 / 0.25 = 4001, and 100.1 is 400.4 ticks, so 400. The exponent form is refused
// although JavaScript would read it as a number.
test.each([
  ['1\u202f000,25', 4001],
  ['100.1', 400],
  [',5', 2],
  ['1e4', undefined],
  ['abc', undefined],
  ['', undefined],
])('the typed price %j', (text, tick) => expect(parseDomPrice(text, 0.25)).toBe(tick));

// A stop at exactly the last price is refused on both sides. The price itself is checked before
// the reference, so 0 without a quote reports the invalid price and not the missing quote.
test.each([
  ['buy', 100.25, 100, undefined],
  ['sell', 99.75, 100, undefined],
  ['buy', 100, 100, 'Place le stop d’achat au-dessus du dernier prix.'],
  ['sell', 100, 100, 'Place le stop de vente sous le dernier prix.'],
  ['sell', 97.5, undefined, 'Attends une cotation récente pour placer le stop marché.'],
  ['buy', 0, undefined, 'Prix de déclenchement invalide.'],
] as const)('a %s stop at %d against %d', (side, price, reference, error) => {
  expect(domStopMarketError(side, price, reference)).toBe(error);
});
