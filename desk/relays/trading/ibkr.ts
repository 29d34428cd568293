/*
 * Builds the simulated IBKR broker around one book and gathers its orders, protections, previews
 * and contracts in a single `tws` object, which snapshots and actions share. Every read and write
 * of the relay settles that state before using it. Writes also pass a ticket guard and a row of
 * checks before `actOnIbkr` gets them. The relay's mode decides which accounts it may see or
 * trade, by the same filter in all three relay methods.
 */
import { Book } from '../../broker/book';
import type { OrderRequest } from '../../broker/types';
import type { Faults } from '../../faults';
import type { RunningRelay } from '../state';
import { createHand } from './hand';
import { twsAccounts } from './ibkr-accounts';
import { actOnIbkr } from './ibkr-actions';
import { createResolvedContracts, type ResolvedContracts } from './ibkr-contracts';
import { createTwsOrders, type TwsOrders } from './ibkr-orders';
import { createProtections, type Protections } from './ibkr-protections';
import { ibkrSnapshot } from './ibkr-snapshot';
import type { RelayMarket } from './market';
import { createTicketGuard, demand, type Fields, type RelayAnswer } from './requests';

/** A purchase has only a date text; a sale is told without its costs first, and corrected by a second revision. */
function asTwsTells(execution: Fields & { id: string; time: number }): Fields[] {
  const { id, time } = execution;
  if (execution.side === 'BOT') {
    // An ISO text such as 2026-03-06T15:00:00.000Z splits into day, clock and the rest; the
    // fraction of a second is dropped and the result is "20260306 15:00:00 UTC".
    const [day, clock] = new Date(time).toISOString().split(/[T.]/);
    return [{ ...execution, time: undefined, date: `${day.replaceAll('-', '')} ${clock} UTC` }];
  }
  return [
    { ...execution, commission: undefined, realized: undefined },
    { ...execution, id: id.replace(/01$/, '02') },
  ];
}

/** A question about margin, which TWS answers a moment later. */
export interface Preview {
  id: number;
  order: OrderRequest;
  margin: Fields;
  /**
   * Market time from which the snapshot tells the margin; before it the preview reads as merely
   * requested.
   */
  pricedAt: number;
}

/** All that the simulated TWS holds. */
export interface Tws {
  book: Book;
  orders: TwsOrders;
  protections: Protections;
  previews: Preview[];
  contracts: ResolvedContracts;
  faults: Faults;
}

/** IBKR as a broker: the accounts of TWS over a book. */
export function createIbkrBroker(market: RelayMarket, faults: Faults) {
  const book = new Book(market, [...twsAccounts], faults.broker);
  const orders = createTwsOrders(book, faults);
  const protections = createProtections(book, orders, faults);
  const tws: Tws = {
    book,
    orders,
    protections,
    previews: [],
    contracts: createResolvedContracts(market),
    faults,
  };
  const once = createTicketGuard();
  // The mode is filtered first, so a true `unlisted` counts as 1 and hides the first account of
  // this mode. That account is then missing from snapshots, refused for actions and left out of
  // executions.
  const accountsOf = ({ mode }: RunningRelay) =>
    twsAccounts.filter(account => account.mode === mode).slice(Number(faults.relays.unlisted));

  function settle(): void {
    // Protections are built over `orders`, so they settle after the orders have.
    orders.settle();
    protections.settle();
  }
  const hand = createHand(book, market, settle);
  // The order goes through the hand and not through `act`, so it needs no ticket and meets none of
  // the relay's checks. Its limit lies 200 points under the last MNQ price.
  faults.onAction(action => {
    if (action === 'foreignOrder')
      hand.place(twsAccounts[0].id, { kind: 'limit', limit: market.quote(market.mnq).last - 200 });
  });

  return {
    ...hand,
    /** The orders by the ids of the wire; the exits of a bracket have others in the book. */
    rows: orders.all,

    snapshot(relay: RunningRelay, query: URLSearchParams): Fields {
      settle();
      hand.reads.push(market.now());
      const connected = !faults.relays.twsClosed;
      // With TWS closed the list is empty, which also empties the positions, orders and previews,
      // since these are all filtered by account.
      const accounts = connected ? accountsOf(relay) : [];
      return {
        connected,
        positionsReady: connected,
        ordersReady: connected,
        accounts: accounts.map(({ id }) => id),
        mode: relay.mode,
        ordersEnabled: relay.orders,
        twsReadOnly: faults.relayOrders.twsReadOnly,
        ...ibkrSnapshot(tws, accounts, query),
      };
    },

    act(relay: RunningRelay, body: Fields, rejected: boolean): RelayAnswer {
      // A preview is not guarded, so repeating one carries it out again. Other actions are
      // remembered under action and ticket together, so one ticket text may serve two different
      // actions.
      const isGuarded = typeof body.ticket === 'string' && body.action !== 'preview';
      return once(isGuarded ? `${body.action} ${body.ticket}` : undefined, () => {
        // The checks run inside the guard, which turns a refusal into an answer and does not
        // remember it, so the same ticket can be tried again. A ticket already accepted gets its
        // first answer without passing these checks anew.
        demand(!faults.relays.twsClosed, 'TWS n’est pas connecté.');
        demand(relay.orders && !faults.relayOrders.twsReadOnly, 'Relais IBKR en lecture seule.');
        const account = accountsOf(relay).find(({ id }) => id === body.account);
        demand(account, 'Ce compte n’appartient pas au mode du relais.');
        settle();
        return actOnIbkr(tws, account, body, rejected);
      });
    },

    executions(relay: RunningRelay): Fields {
      settle();
      const own = book.executions.filter(fill => accountsOf(relay).some(({ id }) => id === fill.account));
      // `realized` takes the costs of the fill off twice: a result of 20 with a fee of 0.37 and a
      // commission of 0.25 gives 20 - 1.24 = 18.76. A fill without a result leaves it undefined.
      const executions = own.map(
        ({ id, account, time, symbol, side, size, price, pnl, fee, commission }) => ({
          id: `0000e1a7.${id}.01.01`,
          account,
          time,
          symbol,
          side: side === 'buy' ? 'BOT' : 'SLD',
          quantity: size,
          price,
          currency: 'USD',
          pnlCurrency: 'USD',
          commission: fee + commission,
          realized: pnl === null ? undefined : pnl - 2 * (fee + commission),
        }),
      );
      return { mode: relay.mode, executions: executions.flatMap(asTwsTells) };
    },
  };
}
