import type { Book } from '../../broker/book';
import type { OrderRequest } from '../../broker/types';
import type { RelayMarket } from './market';
import type { RelayWrite } from './requests';

/** What tests and trials see of a relay's broker, and what they can do behind the workstation's back. */
export function createHand(book: Book, market: RelayMarket, settle: () => void) {
  const settled = () => {
    settle();
    return book;
  };
  return {
    book,
    /** The symbols of the contracts that led at the start. */
    mnq: market.mnq,
    nq: market.nq,
    /** Every write that arrived, in that order. */
    sent: [] as RelayWrite[],
    /** When each snapshot was asked for. */
    reads: [] as number[],
    /** An order from the broker's own program: one MNQ bought at the market, unless said otherwise. */
    place: (account: string, order: Partial<OrderRequest> = {}) =>
      settled().place({ account, symbol: market.mnq, side: 'buy', kind: 'market', size: 1, ...order }),
    openOrders: (account: string) => settled().openOrders(account),
    /** The contracts held, below 0 for a short. */
    quantity: (account: string, symbol = market.mnq) => settled().position(account, symbol)?.quantity ?? 0,
    /** Moves the price and holds it where the account's positions lose so many US dollars; below 0, win them. */
    lose(account: string, dollars: number): void {
      market.moveToPnl(book, account, -dollars, true);
      settle();
    },
  };
}
