/*
 * Drives the simulated broker through an in-process fetch and WebSocket and compares the answers
 * with the broker's own book. Timers are faked and the price is held, so time runs only through
 * pass() and the price changes only where a test moves or releases it. Each test starts with
 * open(), which builds a new world over the shared tape. Orders fill within the call that places
 * them or moves the price, while the rest of a partial fill, the late lists and the hub need time
 * to pass.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openAccountFeed } from '../../src/feeds/zirivez/zirivez-hubs';
import { SteeredTape } from '../broker/steered-tape';
import { newYorkTime } from '../clock';
import { connectInProcess } from '../in-process';
import { createWorld } from '../world';

const at = '2026-03-06T09:40';
/**
 * Shared by the tests, so open() sets the price anew instead of counting on a fresh tape.
 */
const tape = new SteeredTape();
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

// The timers are faked before open() builds a world, so that those started there obey pass().
beforeEach(() => void vi.useFakeTimers({ now: newYorkTime(at) }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The broker with the price held at 20,000, and a client of account 4101. */
function open() {
  const world = createWorld({ at, tape });
  const { broker, fetch, WebSocket } = connectInProcess(world);
  vi.stubGlobal('WebSocket', WebSocket);
  const token = world.tokens.issue('demo');
  broker.hold(20_000);
  const send = (path: string, body = {}) =>
    fetch(`http://desk/api${path}`, {
      body: JSON.stringify({ accountId: 4101, ...body }),
      headers: { Authorization: `Bearer ${token}` },
    });
  const post = async (path: string, body = {}) => (await send(path, body)).json();
  const place = (order = {}) =>
    post('/Order/place', { contractId: broker.mnq, type: 2, side: 0, size: 1, ...order });
  // One price per order: the stop if it has one, else the limit. A market order has neither and
  // shows undefined.
  const working = () =>
    broker.openOrders(4101).map(({ kind, size, limit, stop }) => [kind, size, stop ?? limit]);
  return { ...world, token, send, post, place, working };
}

// Each row gives the order, the prices that the market then moves through, and the price of the
// fill. The stop limit wakes at 20,015 but may pay 20,011 at most, so it waits for the fall and
// fills at its limit. The trailing stop starts 10 below the market; the high of 20,030 lifts it to
// 20,020, which 20,021 doesn't touch yet.
test.each([
  ['a limit, at its own price', { type: 1, limitPrice: 19_990 }, [19_990.25, 19_980], 19_990],
  ['a limit beyond the market, at the market', { type: 1, limitPrice: 20_010 }, [], 20_000],
  ['a stop, where the market has jumped to', { type: 4, stopPrice: 20_010 }, [20_009.75, 20_015], 20_015],
  [
    'a stop limit, only within its limit',
    { type: 3, stopPrice: 20_010, limitPrice: 20_011 },
    [20_015, 20_005],
    20_011,
  ],
  [
    'a trailing stop, behind the best price',
    { type: 5, side: 1, trailPrice: 19_990 },
    [20_030, 20_021, 20_020],
    20_020,
  ],
])('fills %s', async (_, order, prices, expected) => {
  const { broker, place } = open();
  await place(order);
  // The book has to be empty before each move, so only the last price may fill the order. Without
  // prices it must have filled while it was placed.
  for (const price of prices) {
    expect(broker.book.executions).toEqual([]);
    broker.moveTo(price);
  }
  expect(broker.book.executions.map(({ price }) => price)).toEqual([expected]);
});

test('averages, realizes and charges through an addition and a reversal', async () => {
  const { broker, place, post } = open();
  await place();
  broker.moveTo(20_010);
  await place();
  const long = broker.position(4101)!;
  expect(long).toMatchObject({ quantity: 2, average: 20_005 });
  // Two MNQ at 2 dollars a point lose 4 dollars a point, so 100 dollars take the price 25 points
  // below the average, to 19,980.
  broker.lose(4101, 100);
  await place({ side: 1, size: 3 });
  const { positions } = await post('/Position/searchOpen');
  expect(positions).toMatchObject([{ type: 2, size: 1, averagePrice: 19_980 }]);
  // The sale of three closes the two and opens a short of one, which is a position of its own with
  // a new id.
  expect(positions[0].id).not.toBe(long.id);
  const { trades } = await post('/Trade/search', { startTimestamp: new Date(long.created).toISOString() });
  // Executions that only open have no result. The third realizes the loss before costs.
  expect(trades).toMatchObject([{ profitAndLoss: null }, { profitAndLoss: null }, { profitAndLoss: -100 }]);
  // Five contracts were traded at 0.62 each for fee and commission: 3.10 on top of the 100 lost.
  // The balance falls from 51,240.50 by the same 103.10.
  expect(broker.book.dayResult('4101')).toBe(-103.1);
  expect((await post('/Account/search')).accounts[0].balance).toBe(51_137.4);
});

test('brackets grow with partial fills and cancel each other', async () => {
  const { broker, faults, place, working } = open();
  faults.set({ broker: { partialFills: 1 } });
  await place({
    size: 2,
    takeProfitBracket: { ticks: 40, type: 1 },
    stopLossBracket: { ticks: -20, type: 4 },
  });
  // The entry has filled one of its two contracts, so each bracket covers one. At four ticks a
  // point, 40 ticks put the target 10 points above 20,000 and 20 ticks put the stop 5 below.
  expect(working().flat()).toEqual(['market', 2, undefined, 'limit', 1, 20_010, 'stop', 1, 19_995]);
  await pass(1000);
  expect(working().flat()).toEqual(['limit', 2, 20_010, 'stop', 2, 19_995]);
  // The target fills one contract at first and the stop shrinks to the one still held. The limit
  // goes on showing 2, because the list gives the size ordered and not what is left.
  broker.moveTo(20_010);
  expect(working().flat()).toEqual(['limit', 2, 20_010, 'stop', 1, 19_995]);
  await pass(1000);
  expect([working(), broker.quantity(4101)]).toEqual([[], 0]);
});

test('automatic brackets follow the position and refuse those of an entry', async () => {
  const { broker, place, post, working } = open();
  broker.setAccount(4101, { positionBrackets: { takeProfit: 80, stopLoss: 40 } });
  expect((await place({ stopLossBracket: { ticks: -20, type: 4 } })).errorMessage).toMatch(
    /enable Auto OCO Brackets/,
  );
  await place({ side: 1 });
  broker.moveTo(20_004);
  await place({ side: 1 });
  // The shorts at 20,000 and 20,004 average 20,002. The target of 80 ticks lies 20 points below
  // that, the stop of 40 ticks 10 points above, and both have grown to two contracts.
  expect(working().flat()).toEqual(['limit', 2, 19_982, 'stop', 2, 20_012]);
  await post('/Position/closeContract', { contractId: broker.mnq });
  expect(working()).toEqual([]);
});

test('a spoiled answer hides whether the order stands; the log knows', async () => {
  const { broker, faults, send } = open();
  const order = { contractId: broker.mnq, type: 2, side: 0, size: 1 };
  // The first order never reaches the service. The second is carried out before its answer is
  // spoiled by done. The third is answered as a success but rejected in the book, so the book ends
  // with two orders for three requests.
  faults.set({
    answers: [{ times: 1, status: 500 }, { times: 1, status: 500, done: true }, { answer: 'rejected' }],
  });
  const statuses = [];
  for (let count = 0; count < 3; count++) statuses.push((await send('/Order/place', order)).status);
  expect(statuses).toEqual([500, 500, 200]);
  expect(broker.sent.map(({ reply }) => reply?.success)).toEqual([undefined, true, true]);
  expect(broker.book.orders.map(({ status }) => status)).toEqual(['filled', 'rejected']);
});

test('the hub tells an account its own events while the lists lag', async () => {
  const { broker, faults, token, place, post } = open();
  const told: string[] = [];
  const note = (kind: string) => () => void told.push(kind);
  const kinds = {
    account: note('account'),
    trade: note('trade'),
    fill: note('fill'),
    position: note('position'),
  };
  openAccountFeed(token, 4101, { ready() {}, closed() {}, ...kinds });
  // Gives the feed time to connect and subscribe before anything happens.
  await pass(50);
  faults.set({ broker: { listLag: 2000 } });
  // An order of another account: were its events told too, a kind would show up twice below.
  broker.place(4102);
  await place();
  // Just short of the lag of 2,000 ms: the hub has told the fill, but the list is still empty. The
  // next 100 ms bring it up to date.
  await pass(1900);
  expect(told.sort()).toEqual(['account', 'fill', 'position', 'trade']);
  expect((await post('/Position/searchOpen')).positions).toEqual([]);
  await pass(100);
  expect((await post('/Position/searchOpen')).positions).toHaveLength(1);
});

test('the history holds the steered trades, and the market goes on from where it was let go', async () => {
  const { broker, contracts, clock } = open();
  const mnq = contracts.instrument(broker.mnq)!;
  await pass(61_000);
  broker.moveTo(19_950);
  broker.release();
  await pass(3000);
  const now = clock.now();
  // The clock stands 64 seconds after the start, so this begins 1 ms before the second minute. The
  // trades are then those of the last one-minute bar, and its low and volume can be worked out
  // from them.
  const trades = tape.trades(mnq, now - 4001, now);
  const prices = trades.map(({ price }) => price);
  expect(new Set(prices).size).toBeGreaterThan(3);
  // A precision of -1 allows a difference of less than 5 points: the first free price has to be
  // near 19,950, not back at 20,000.
  expect(prices.find(price => price !== 20_000 && price !== 19_950)).toBeCloseTo(19_950, -1);
  expect(tape.bars(mnq, { ms: 60_000 }, 0, now + 1, 3).at(-1)).toMatchObject({
    o: 20_000,
    h: 20_000,
    l: Math.min(...prices),
    c: broker.price(),
    v: trades.reduce((sum, { volume }) => sum + volume, 0),
  });
});
