/*
 * Checks how simulated orders fill, move and rewind, what the ledger makes of their fills, and
 * which target level a bar executes. Orders enter a plain array through `placeReplayOrder`, which
 * may fill them at the quote; the rest wait for a bar. Both paths change the order objects in
 * place, so tests read results from the array or from the returned object. The ledger tests build
 * their arrays with `traded` and compare results worked out by hand.
 */
import { describe, expect, it } from 'vitest';
import { replayCostSymbol, replayCosts } from './costs';
import { replayFillMarks, replayNetPnl, replayOpenLots, replayPnl, replayTrades } from './ledger';
import { amendReplayOrder, fillReplayOrders, placeReplayOrder, rewindReplayOrders } from './orders';
import { replayTargetExit } from './target-exit';
import type { ReplayOrder, ReplayOrderRequest } from './types';

type Prices = [o: number, h: number, l: number, c: number];

const mnq = { tickSize: 0.25, tickValue: 0.5 };
/**
 * Time 10 is later than the placements at time 0. That matters because a bar skips an order whose
 * last amendment, or else placement, is not earlier than the bar.
 */
const bar = ([o, h, l, c]: Prices, time = 10) => ({ time, o, h, l, c });
const limit = { side: 'buy', type: 'limit', limit: 100, quantity: 1 } as const;

/** Market orders one second apart; a negative quantity sells. */
function traded(...fills: [quantity: number, price: number, exitEntryId?: number][]): ReplayOrder[] {
  const orders: ReplayOrder[] = [];
  // The array index serves as the time, so the first fill happens at 0 while its order gets id 1.
  fills.forEach(([quantity, price, exitEntryId], time) => {
    const request = {
      side: quantity > 0 ? 'buy' : 'sell',
      type: 'market',
      quantity: Math.abs(quantity),
    } as const;
    // `exitEntryId` is not part of a request, so it is set on the returned order, which is the
    // same object that the list holds.
    placeReplayOrder(orders, request, { time, price }).exitEntryId = exitEntryId;
  });
  return orders;
}

describe('executions', () => {
  // An undefined price means no fill. With stop 100 and limit 99.75, a bar opening at 99 triggers
  // at 100, above the limit, so only the close decides: 99.75 fills, 100 does not, although the
  // low of 99 passed the limit. With an opening gap the low counts instead.
  const cases: [Partial<ReplayOrderRequest>, Prices, number | undefined][] = [
    [{ type: 'market' }, [101, 102, 99, 100], 101],
    [{ type: 'limit', limit: 100 }, [98, 101, 97, 100], 98],
    [{ type: 'limit', limit: 100 }, [101, 102, 99.75, 101], 100],
    [{ type: 'limit', limit: 100 }, [101, 102, 100.25, 101], undefined],
    [{ type: 'stop-market', stop: 100 }, [101, 102, 99, 100], 101],
    [{ type: 'stop-market', stop: 100 }, [99, 100.25, 99, 99], 100],
    [{ type: 'stop-limit', stop: 100, limit: 100.5 }, [101, 102, 100.5, 102], 100.5],
    [{ type: 'stop-limit', stop: 100, limit: 100.5 }, [101, 102, 100.75, 102], undefined],
    [{ type: 'stop-limit', stop: 100, limit: 99.75 }, [99, 100.25, 99, 99.75], 99.75],
    [{ type: 'stop-limit', stop: 100, limit: 99.75 }, [99, 100.25, 99, 100], undefined],
  ];

  it.each(cases)(
    'fills a purchase %o on the bar %o at %s, and its mirror as a sale',
    (request, prices, price) => {
      const fillOf = (order: Partial<ReplayOrderRequest>, candle: Prices) => {
        const orders: ReplayOrder[] = [];
        // The quote has no price, so even a market order stays pending until the bar.
        placeReplayOrder(orders, { side: 'buy', type: 'market', quantity: 1, ...order }, { time: 0 });
        fillReplayOrders(orders, bar(candle));
        return orders[0].fill?.price;
      };
      expect(fillOf(request, prices)).toBe(price);
      // Negation turns the low into the highest price, which is why low and high change places in
      // the sale's bar below.
      const [o, h, l, c] = prices.map(value => -value);
      // A missing price becomes NaN here, but placing copies only the prices that the order type
      // uses.
      const sale = { ...request, side: 'sell' as const, limit: -request.limit!, stop: -request.stop! };
      // The `&&` keeps undefined as it is; negating it would give NaN.
      expect(fillOf(sale, [o, l, h, c])).toBe(price && -price);
    },
  );

  it('fills what can trade at the quote there, not at its own price', () => {
    const orders: ReplayOrder[] = [];
    expect(placeReplayOrder(orders, limit, { time: 0, price: 99.5 }).fill?.price).toBe(99.5);
    const stop = placeReplayOrder(
      orders,
      { ...limit, type: 'stop-market', stop: 105 },
      { time: 1, price: 101 },
    );
    expect(stop.fill).toBeUndefined();
    // At 101 a buy stop moved down to 100 is already reached. It fills at the quote, with sequence
    // 2 after the first order's 1.
    amendReplayOrder(orders, stop, 100, { time: 2, price: 101 });
    expect(stop).toMatchObject({ triggeredAt: 2, fill: { price: 101, time: 2, sequence: 2 } });
    expect(amendReplayOrder(orders, stop, 90, { time: 3, price: 101 })).toBe(false);
  });

  it('keeps an order out of the bar in which it was moved, and asks permission even out of reach', () => {
    const orders: ReplayOrder[] = [];
    const moved = placeReplayOrder(orders, limit, { time: 0, price: 105 });
    placeReplayOrder(orders, { ...limit, limit: 50 }, { time: 0, price: 105 });
    amendReplayOrder(orders, moved, 101, { time: 10, price: 105 });
    const asked: number[] = [];
    // `push` returns the new length, so this records the id and permits every order.
    const allow = ({ id }: ReplayOrder) => asked.push(id) > 0;
    expect(fillReplayOrders(orders, bar([102, 102, 99, 99]), undefined, undefined, allow)).toBe(false);
    // Order 1 was moved at the bar's own time and is skipped before the question. Order 2 is asked
    // about although its limit of 50 lies far below the low of 99.
    expect(asked).toEqual([2]);
  });

  it('rewinds to copies as they stood', () => {
    const orders: ReplayOrder[] = [];
    const order = placeReplayOrder(orders, limit, { time: 0, price: 105 });
    // A deep copy is needed because amending changes the order and its history in place.
    const before = structuredClone(orders);
    amendReplayOrder(orders, order, 106, { time: 5, price: 105 });
    placeReplayOrder(orders, limit, { time: 6, price: 105 });
    // At time 4 the second order, the amendment and the fill at 5 are all gone, and the limit is
    // back to 100. A change made exactly at the requested time is kept, as the next line shows.
    expect(rewindReplayOrders(orders, 4)).toEqual(before);
    expect(rewindReplayOrders(orders, 5)).toEqual([order]);
    expect(order.fill?.price).toBe(105);
  });
});

describe('the ledger', () => {
  it('closes the oldest tranche first and reverses through zero', () => {
    // One point is worth 0.5 / 0.25 = 2 dollars, so the tranches earn 5 × 2 = 10 and 3 × 2 = 6.
    // The third contract sold opens a short at 105, which gains 2 more at 104: 18 in total.
    const orders = traded([1, 100], [1, 102], [-3, 105]);
    expect(replayTrades(orders, mnq).map(({ id, gross }) => [id, gross])).toEqual([
      ['1–3', 10],
      ['2–3', 6],
    ]);
    expect(replayPnl(orders, 104, mnq)).toMatchObject({ quantity: -1, average: 105, openedAt: 2, total: 18 });
    // The last argument leaves out the sale at time 2: two contracts at an average of 101 gain 3
    // points each, or 12 dollars.
    expect(replayPnl(orders, 104, mnq, 1)).toMatchObject({
      quantity: 2,
      average: 101,
      openedAt: 0,
      total: 12,
    });
    expect(replayFillMarks(orders).at(-1)).toMatchObject({ added: true, size: -1, basis: -105, executed: 5 });
  });

  it('closes the entry that an exit names', () => {
    expect(replayOpenLots(traded([1, 100], [1, 102], [-1, 105, 2])).map(({ id }) => id)).toEqual([1]);
  });

  it('charges a round trip once, whether the contract is still open or closed', () => {
    const account = {
      contract: mnq,
      costs: replayCosts({ symbolId: 'F.US.MNQ' }, new Map()),
      startingBalance: 1000,
      dailyPnlBaseline: 0,
      dailyCostBaseline: 0,
      last: { price: 110, time: 9 },
    };
    const open = replayNetPnl({ ...account, orders: traded([1, 100]) });
    // Ten points are 20 dollars. The open result bears the whole round trip of 1.22, the daily one
    // only the 0.61 of the side already executed.
    expect([open.openNet, open.daily, open.equity]).toEqual([18.78, 19.39, 1018.78]);
    expect(replayNetPnl({ ...account, orders: traded([1, 100], [-1, 110]) }).equity).toBe(1018.78);
    // Without a tick value the result stays in points: no dollar costs are taken off and there is
    // no equity.
    const points = replayNetPnl({ ...account, contract: { ...mnq, tickValue: 0 }, orders: traded([1, 100]) });
    expect(points).toMatchObject({ usd: false, openNet: 10, equity: undefined });
  });
});

it.each([
  ['/mnqz5', 'MNQ'],
  ['NQZ2025', 'NQ'],
  ['MNQ', 'MNQ'],
])('keeps the costs of %s under %s', (name, symbol) => expect(replayCostSymbol({ name })).toBe(symbol));

// The first bar reaches both levels, so the stop wins. The second opens beyond the target and
// fills at 112, although its low reaches the stop later. The third stays one point short of each.
it.each<[Prices, object | undefined]>([
  [[100, 111, 89, 100], { tag: 'SL1', price: 90 }],
  [[112, 113, 89, 100], { tag: 'TP1', price: 112 }],
  [[100, 109, 91, 100], undefined],
])('executes on the bar %o the level %o of a long', (prices, hit) => {
  const levels = [
    { tag: 'TP1', price: 110 },
    { tag: 'SL1', price: 90 },
  ];
  expect(replayTargetExit(levels, 'long', bar(prices))).toEqual(hit);
});
