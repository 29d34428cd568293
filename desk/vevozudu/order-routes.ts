/*
 * Answers calls about accounts, orders, positions and trades by turning a request's number codes
 * into calls on the broker's book, and its records back into rows. `answerOrderPath` looks up the
 * route by path. Routes that concern one account resolve it through `accountOf` first, so an
 * account refusal comes before any change to the book. Refusals leave as thrown errors, and those
 * of the book are turned into the service's error codes at the end.
 */
import { BookRefusal } from '../broker/book';
import { direction, reachesStop } from '../broker/matching';
import type { Level, OrderRequest, Side } from '../broker/types';
import type { AnswerFault } from '../faults';
import { isTrading } from '../market/trading-days';
import type { Broker } from './broker';
import { type Fields, Refusal } from './refusal';
import { accountRow, executionRow, orderRow, positionRow } from './rows';

type Route = (broker: Broker, body: Fields, fault?: AnswerFault) => Fields;

/**
 * The types 6 and 7 are limit orders too; `place` takes their price from the quote instead of the
 * request.
 */
const kinds: Record<string, OrderRequest['kind']> = {
  1: 'limit',
  2: 'market',
  3: 'stop-limit',
  4: 'stop',
  5: 'trailing',
  6: 'limit',
  7: 'limit',
};

/**
 * Without the test for null, `Number(null)` would make a missing price 0.
 */
const price = (value: unknown) => (value === undefined || value === null ? undefined : Number(value));

/** The book's name of the account of a request. */
function accountOf(broker: Broker, { accountId }: Fields, { trades = false } = {}): string {
  // The comparison is strict, so an id sent as text does not match a numeric one.
  const account = broker.accounts.find(known => known.id === accountId);
  if (!account) throw new Refusal(1, 'Account not found.');
  if (trades && !account.canTrade) throw new Refusal(9, 'This account is not allowed to trade.');
  return String(account.id);
}

/**
 * Both ends belong to the range, and a missing end leaves it open. A missing start is refused,
 * since the text "undefined" parses to NaN, and one NaN makes the sum NaN.
 */
function within({ startTimestamp, endTimestamp }: Fields): (time: number) => boolean {
  const start = Date.parse(String(startTimestamp));
  const end = endTimestamp ? Date.parse(String(endTimestamp)) : Infinity;
  if (Number.isNaN(start + end)) throw new Refusal(2, 'Invalid time range.');
  return time => time >= start && time <= end;
}

/** A bracket whose ticks point to the side that `sign` tells. */
function bracket(given: unknown, sign: number): Level | undefined {
  if (!given) return undefined;
  const ticks = Number((given as Fields).ticks);
  // Zero is refused with either sign. With `sign` -1, ticks of -20 give 20 and pass, while 20
  // gives -20 and is refused.
  if (!Number.isInteger(ticks) || ticks * sign <= 0) throw new Refusal(2, 'Invalid bracket ticks.');
  return { ticks };
}

function checkStop({ book }: Broker, symbol: string, side: Side, stop: number | undefined): void {
  // The stop is held against the last trade, not bid or ask. A request without a stop passes.
  if (stop !== undefined && reachesStop(side, stop, book.market.quote(symbol).last))
    throw new Refusal(2, 'Order price is outside allowed range.');
}

const place: Route = (broker, body, fault) => {
  const { book } = broker;
  const account = accountOf(broker, body, { trades: true });
  const symbol = String(body.contractId);
  const kind = kinds[String(body.type)];
  // The order of the checks decides which code a request with several faults gets. This one also
  // keeps unknown contracts from reaching the quote below.
  if (!book.market.terms(symbol)) throw new Refusal(8, 'Contract not found.');
  if (!kind || (body.side !== 0 && body.side !== 1)) throw new Refusal(2, 'Invalid order type or side.');
  if (!isTrading(book.market.now())) throw new Refusal(5, 'Outside of trading hours.');
  const side = body.side === 0 ? 'buy' : 'sell';
  const takeProfit = bracket(body.takeProfitBracket, direction(side));
  // The stop loss must point the opposite way to the take profit: where `direction` is 1, ticks of
  // 40 and -20 are a valid pair.
  const stopLoss = bracket(body.stopLossBracket, -direction(side));
  if ((takeProfit || stopLoss) && book.account(account).positionBrackets)
    throw new Refusal(
      2,
      'Brackets cannot be used with Position Brackets. You must enable Auto OCO Brackets.',
    );
  const { bid, ask } = book.market.quote(symbol);
  // Types 6 and 7 fix their limit at the bid or ask of this moment and ignore `limitPrice`.
  const limit = body.type === 6 ? bid : body.type === 7 ? ask : price(body.limitPrice);
  // A trailing order carries its `trailPrice` as the stop, which is where `orderRow` reads it from
  // again.
  const stop = price(kind === 'trailing' ? body.trailPrice : body.stopPrice);
  checkStop(broker, symbol, side, stop);
  const tag = typeof body.customTag === 'string' ? body.customTag : undefined;
  const request = {
    account,
    symbol,
    side,
    kind,
    size: Number(body.size),
    limit,
    stop,
    takeProfit,
    stopLoss,
    tag,
  } as const;
  const { id } = book.place(request, { rejected: fault?.answer === 'rejected' });
  // With the fault `no-id` the order is already in the book; only the answer lacks its id.
  return fault?.answer === 'no-id' ? {} : { orderId: id };
};

const modify: Route = (broker, body) => {
  const account = accountOf(broker, body, { trades: true });
  const stop = price(body.stopPrice ?? body.trailPrice);
  const order = broker.book.openOrders(account).find(order => order.id === body.orderId);
  // An id that is not among the open orders skips this check and is left to the book to judge.
  if (order) checkStop(broker, order.symbol, order.side, stop);
  broker.book.modify(account, Number(body.orderId), {
    limit: price(body.limitPrice),
    stop,
    size: price(body.size),
  });
  return {};
};

const routes: Record<string, Route> = {
  '/Account/search': (broker, { onlyActiveAccounts }) => {
    const { balances } = broker.lists();
    const accounts = broker.accounts.filter(account => account.active || !onlyActiveAccounts);
    return { accounts: accounts.map(account => accountRow(account, balances.get(String(account.id))!)) };
  },
  '/Order/search': (broker, body) => {
    // An unknown account is refused before a bad time range. Orders are then chosen by when they
    // were created, not by their last update.
    const [account, fits] = [accountOf(broker, body), within(body)];
    const orders = [...broker.lists().orders.values()];
    return { orders: orders.filter(order => order.account === account && fits(order.created)).map(orderRow) };
  },
  '/Order/searchOpen': (broker, body) => {
    const account = accountOf(broker, body);
    const orders = [...broker.lists().orders.values()];
    return {
      orders: orders.filter(order => order.account === account && order.status === 'working').map(orderRow),
    };
  },
  '/Position/searchOpen': (broker, body) => {
    const account = accountOf(broker, body);
    const positions = [...broker.lists().positions.values()];
    return { positions: positions.filter(position => position.account === account).map(positionRow) };
  },
  '/Trade/search': (broker, body) => {
    const [account, fits] = [accountOf(broker, body), within(body)];
    const { executions } = broker.lists();
    // Fills from before the session come first. The filter below runs over both parts, so `past`
    // may return more than the range asks for.
    const all = [...broker.past(account, Date.parse(String(body.startTimestamp))), ...executions];
    return { trades: all.filter(fill => fill.account === account && fits(fill.time)).map(executionRow) };
  },
  '/Order/place': place,
  '/Order/modify': modify,
  '/Order/cancel': (broker, body) => {
    broker.book.cancel(accountOf(broker, body, { trades: true }), Number(body.orderId));
    return {};
  },
  '/Position/closeContract': (broker, body) => {
    broker.book.close(accountOf(broker, body, { trades: true }), String(body.contractId));
    return {};
  },
};

/** Whether a path belongs to the accounts and their orders. */
export const isOrderPath = (path: string) => Object.hasOwn(routes, path);

/** Answers one call about accounts, orders or positions from the book. */
export function answerOrderPath(broker: Broker, path: string, body: Fields, fault?: AnswerFault): Fields {
  // The path must have passed `isOrderPath`; for another one the lookup gives undefined and the
  // call throws a TypeError.
  try {
    return routes[path](broker, body, fault);
  } catch (error) {
    // Every reason of the book except `account` becomes code 2, with the book's own message.
    if (error instanceof BookRefusal) throw new Refusal(error.reason === 'account' ? 1 : 2, error.message);
    throw error;
  }
}
