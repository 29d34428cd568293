import type { Book } from '../../desk/broker/book';
import type { Desk } from '../../desk/server';

/** An account that the trader sits at, with the ids of what shows and works it. */
export interface Seat {
  /** Its value in the chart's list of accounts. */
  key: string;
  book: Book;
  account: string;
  symbol: string;
  /** At IBKR the page neither cancels orders from elsewhere nor gives them a row on the chart: the ladder lists them. */
  foreignOrders?: string;
  ids: Record<'direct' | 'buy' | 'sell' | 'flatten' | 'realized' | 'open', string>;
}

export const vevozuduSeat = ({ broker }: Desk, phone: boolean): Seat => ({
  key: '4102',
  book: broker.book,
  account: '4102',
  symbol: broker.mnq,
  ids: {
    direct: 'dom-zirivez-direct-orders',
    buy: phone ? 'android-order-buy' : 'dom-zirivez-buy-market',
    sell: phone ? 'android-order-sell' : 'dom-zirivez-sell-market',
    flatten: 'dom-zirivez-flatten',
    realized: phone ? 'android-account-realized' : 'zirivez-realized-pnl',
    open: phone ? 'android-account-open' : 'zirivez-open-pnl',
  },
});

export const ibkrSeat = ({ relayBrokers: { ibkr } }: Desk): Seat => ({
  key: 'ibkr:DU4100112',
  book: ibkr.book,
  account: 'DU4100112',
  symbol: ibkr.mnq,
  foreignOrders: 'dom-ibkr-orders',
  ids: {
    direct: 'dom-ibkr-direct',
    buy: 'dom-ibkr-buy',
    sell: 'dom-ibkr-sell',
    flatten: 'dom-ibkr-flat',
    realized: 'ibkr-pnl-realized',
    open: 'ibkr-pnl-open',
  },
});
