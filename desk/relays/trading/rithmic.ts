/*
 * Keeps one book for the accounts of both Rithmic systems and answers snapshots, history, fills
 * and actions from it. Cancels and closes that are to come late wait in two maps with their due
 * times. No timer runs them: `settle` carries out what is due, and every method here calls it
 * before it reads or changes the book. Results and balances are converted from dollars at the
 * account's rate, while prices stay as they are.
 */
import { Book } from '../../broker/book';
import { cents } from '../../broker/matching';
import type { BookOrder } from '../../broker/types';
import type { Faults } from '../../faults';
import { type RunningRelay, relayPorts } from '../state';
import { createHand } from './hand';
import type { RelayMarket } from './market';
import { createTicketGuard, demand, type Fields, type RelayAnswer } from './requests';
import { actOnRithmic, isProtection } from './rithmic-actions';

/** The systems that the relays are signed in to, by port. The book counts in US dollars; `rate` makes others of them. */
export const rithmicSystems = {
  [relayPorts.rithmic]: {
    system: 'LucidTrading',
    accounts: [
      { id: 'LT-50K-7781', name: 'Eval 50K', currency: 'USD', rate: 1, balance: 50_412.5 },
      { id: 'LT-25K-7790', name: 'Flex 25K', currency: 'USD', rate: 1, balance: 25_000 },
    ],
  },
  [relayPorts.secondRithmic]: {
    system: 'Rithmic Test',
    accounts: [
      { id: 'RT-2201', name: 'Test USD', currency: 'USD', rate: 1, balance: 100_000 },
      { id: 'RT-2202', name: 'Test EUR', currency: 'EUR', rate: 0.9, balance: 100_000 },
    ],
  },
};

/**
 * Both systems share the book and `snapshot` finds an account by id alone, so ids must be unique
 * across the systems.
 */
const accounts = Object.values(rithmicSystems).flatMap(({ accounts }) => accounts);
const drawdown = 2000;
/**
 * Stop and trailing orders share code 4; the `trail` field of the row tells them apart.
 */
const typeCodes = { limit: 1, market: 2, 'stop-limit': 3, stop: 4, trailing: 4 };
const statuses = { working: 'Ouvert', filled: 'Exécuté', cancelled: 'Annulé', rejected: 'Refusé' };

const orderRow = (order: BookOrder) => ({
  id: String(order.id),
  symbol: order.symbol,
  side: order.side === 'buy' ? 1 : 2,
  time: order.created,
  type: typeCodes[order.kind],
  trail: order.kind === 'trailing',
  protection: isProtection(order),
  quantity: order.size,
  remaining: order.size - order.filled,
  filled: order.filled,
  price: order.limit,
  trigger: order.stop,
});

/** Rithmic as a broker: the accounts of its systems over a book. */
export function createRithmicBroker(market: RelayMarket, faults: Faults) {
  const book = new Book(market, accounts, faults.broker);
  const once = createTicketGuard();
  const cancels = new Map<BookOrder, number>();
  // The close function itself is the key, so two closes for one account wait side by side.
  const closes = new Map<() => void, number>();

  function settle(): void {
    book.advance();
    // The entry is deleted before the close runs, so a close that throws or leads to another
    // settling cannot run twice.
    for (const [close, due] of closes) if (due <= market.now() && closes.delete(close)) close();
    for (const [order, due] of cancels) {
      if (due > market.now()) continue;
      cancels.delete(order);
      // The order may have filled while its cancel waited; the request is then dropped without
      // effect.
      if (order.status !== 'working') continue;
      // This fault plays the race that a cancel loses: the order is executed at the moment it
      // should have gone.
      if (faults.relayOrders.fillOnCancel) book.execute(order.account, order.id);
      else book.cancel(order.account, order.id);
    }
  }

  function cancel(order: BookOrder): boolean {
    // Asking again keeps the first due time, so repeated requests do not push the cancel back.
    // With a delay of 0 the settling below carries it out at once and the answer is false.
    if (!cancels.has(order)) cancels.set(order, market.now() + faults.relayOrders.cancelDelay);
    settle();
    return cancels.has(order);
  }
  function postpone(close: () => void): boolean {
    // With no delay nothing is queued and false tells the caller to run the close itself. Queueing
    // and also running it would trade twice.
    const { slowFlat } = faults.relayOrders;
    if (slowFlat) closes.set(close, market.now() + slowFlat);
    return slowFlat > 0;
  }
  const hand = createHand(book, market, settle);

  return {
    ...hand,

    snapshot(id: string): Fields {
      settle();
      hand.reads.push(market.now());
      const { rate, balance: first } = accounts.find(account => account.id === id)!;
      // At a rate of 0.9 a balance of 100000 dollars is told as 90000, and its minimum as (100000
      // - 2000) x 0.9 = 88200.
      const own = (dollars: number) => cents(dollars * rate);
      // Added to both the balance and the day's result, so these move with the price before a
      // position is closed.
      const open = book.openPnl(id);
      return {
        positions: book.positions(id).map(({ symbol, quantity, average: price }) => {
          // The quantity is signed, so a short gains when the price falls: -10 points x -2
          // contracts x 2 dollars = 40.
          const pnl = own((market.quote(symbol).last - price) * quantity * market.terms(symbol)!.pointValue);
          return { symbol, quantity, price, pnl };
        }),
        orders: book.openOrders(id).map(orderRow),
        balances: {
          balance: own(book.account(id).balance + open),
          daily: own(book.dayResult(id) + open),
          open: own(open),
          minimum: own(first - drawdown),
        },
        entryBrackets: !faults.relayOrders.oldRithmic,
      };
    },

    // The start is included and the end is not, so adjoining ranges neither repeat an order nor
    // miss one. Orders count by when they were created, whatever became of them.
    history(id: string, start: number, end: number): Fields[] {
      settle();
      return book.orders
        .filter(({ account, created }) => account === id && created >= start && created < end)
        .map(order => ({ ...orderRow(order), status: statuses[order.status], execution: order.averageFill }));
    },

    fills(id: string, start: number, end: number): Fields[] {
      settle();
      // The filter's `id` is the account asked for; the one in the mapping below is the fill's own
      // and hides it.
      return book.executions
        .filter(({ account, time }) => account === id && time >= start && time < end)
        .map(({ id, time, side, symbol, size: quantity, price }) => ({
          id: String(id),
          time,
          side: side === 'buy' ? 1 : 2,
          symbol,
          quantity,
          price,
        }));
    },

    act({ code }: RunningRelay, name: string, account: string, body: Fields, rejected: boolean): RelayAnswer {
      // A relay that starts again knows no ticket from before.
      return once(`${code} ${name} ${body.ticket}`, () => {
        // A ticket is 32 lower-case hex digits, such as a UUID without its hyphens. Checking it
        // inside the guard makes the refusal an ordinary answer that is not remembered.
        demand(/^[\da-f]{32}$/.test(String(body.ticket)), 'Ticket Rithmic invalide.', 400);
        // An old relay answers as it does for any action it does not know, with the same text and
        // status.
        demand(name !== 'flat-protected' || !faults.relayOrders.oldRithmic, 'Action Rithmic inconnue.', 404);
        settle();
        return actOnRithmic(book, { name, account, body, rejected, cancel, postpone });
      });
    },
  };
}
