import { Book } from '../broker/book';
import { followLate } from '../broker/late-lists';
import type { SteeredTape } from '../broker/steered-tape';
import { createTapeMarket, type Listing } from '../broker/tape-market';
import type { BookAccount, OrderRequest } from '../broker/types';
import type { DeskClock } from '../clock';
import type { Faults } from '../faults';
import type { Contracts } from '../market/contracts';
import { type ServiceAccount, startingAccounts } from './accounts';
import { createPastExecutions } from './past-executions';
import type { Fields } from './refusal';

/** One request about accounts or orders as it arrived, whatever became of it. */
export interface SentRequest {
  time: number;
  path: string;
  body: Fields;
  /** What the service made of it, even when a fault then spoiled the answer; nothing when it never got so far. */
  reply?: Fields;
}

const writePaths = ['/Order/place', '/Order/modify', '/Order/cancel', '/Position/closeContract'];
const keptReads = 20_000;

/** VevozudU as a broker: its accounts over a book, a log of what it was sent, and a hand for tests and trials. */
export function createBroker(tape: SteeredTape, clock: DeskClock, faults: Faults, contracts: Contracts) {
  const listings = new Map<string, Listing | undefined>();
  function list(symbol: string): Listing | undefined {
    const [contract, instrument] = [contracts.find(symbol), contracts.instrument(symbol)];
    if (!contract || !instrument) return undefined;
    const { tickSize, tickValue } = contract;
    const costs = tickValue >= 5 ? { fee: 1.4, commission: 0.5 } : { fee: 0.37, commission: 0.25 };
    return { instrument, tickSize, pointValue: tickValue / tickSize, ...costs };
  }
  const market = createTapeMarket(tape, clock, symbol => {
    if (!listings.has(symbol)) listings.set(symbol, list(symbol));
    return listings.get(symbol);
  });

  const accounts: ServiceAccount[] = startingAccounts.map(({ balance: _, ...account }) => account);
  const money = startingAccounts.map(({ id, balance }) => ({ id: String(id), balance }));
  const book = new Book(market, money, faults.broker);
  const lead = (product: string) =>
    contracts.available.find(({ name, activeContract }) => activeContract && name.startsWith(product))!.id;
  const mnq = lead('MNQ');
  const sent: SentRequest[] = [];
  const reads: SentRequest[] = [];

  function account(id: number): ServiceAccount {
    const found = accounts.find(known => known.id === id);
    if (!found) throw new Error(`There is no account ${id}.`);
    return found;
  }

  function moveBy(points: number, held?: boolean): void {
    market.moveBy(points, held);
    book.advance();
  }

  return {
    book,
    accounts,
    account,
    /** The ids of the contracts that led at the start. */
    mnq,
    nq: lead('NQ'),
    /** Every write that arrived, in that order. */
    sent,
    /** The latest reads of accounts, orders, positions and executions. */
    reads,
    /** What was traded before the played session. */
    past: createPastExecutions(tape, clock.now(), list),
    /** The book as the REST lists show it. */
    lists: followLate(book, kind => faults.broker.listLag + (kind === 'order' ? faults.broker.orderLag : 0)),

    /** Logs a request. */
    receive(path: string, body: Fields): SentRequest {
      const request = { time: clock.now(), path, body };
      (writePaths.includes(path) ? sent : reads).push(request);
      if (reads.length > 2 * keptReads) reads.splice(0, keptReads);
      return request;
    },

    /** Whether more was asked within a minute than the faults allow. */
    overLimit(): boolean {
      const { requestsPerMinute } = faults.broker;
      if (!requestsPerMinute) return false;
      const since = clock.now() - 60_000;
      const recent = (log: SentRequest[]) => log.length - 1 - log.findLastIndex(({ time }) => time <= since);
      return recent(sent) + recent(reads) > requestsPerMinute;
    },

    /** Changes rights, limits, money or automatic brackets, and tells the hub. */
    setAccount(id: number, change: Partial<Omit<ServiceAccount & Omit<BookAccount, 'id'>, 'id'>>): void {
      const { balance = book.account(String(id)).balance, positionBrackets, ...rest } = change;
      Object.assign(account(id), rest);
      book.setAccount(String(id), { balance, ...('positionBrackets' in change && { positionBrackets }) });
    },

    /** An order from elsewhere, as from the broker's own site: one MNQ bought at the market, unless said otherwise. */
    place: (id: number, order: Partial<OrderRequest> = {}) =>
      book.place({ account: String(id), symbol: mnq, side: 'buy', kind: 'market', size: 1, ...order }),
    openOrders: (id: number) => book.openOrders(String(id)),
    position: (id: number, symbol = mnq) => book.position(String(id), symbol),
    /** The contracts held, below 0 for a short. */
    quantity: (id: number, symbol = mnq) => book.position(String(id), symbol)?.quantity ?? 0,

    price: (symbol = mnq) => market.quote(symbol).last,
    held: () => tape.held,
    moveBy,
    /** Prints a price of the leading contracts. A held market stays held. */
    moveTo: (price: number) => moveBy(price - market.quote(mnq).last),
    /** Keeps the market at a price, by default where it is: trades go on, and all at that price. Gives it. */
    hold(price = market.quote(mnq).last): number {
      moveBy(price - market.quote(mnq).last, true);
      return price;
    },
    release: () => moveBy(0, false),
    /** Moves the price and holds it where the account's open positions lose so many dollars; below 0, win them. */
    lose(id: number, dollars: number): void {
      market.moveToPnl(book, String(id), -dollars, true);
      book.advance();
    },
  };
}

export type Broker = ReturnType<typeof createBroker>;
