import type { IbkrContractRow } from '../../feeds/relays/ibkr-contracts';
import type { ActionResult } from '../../trading/action-result';
import type { RiskProfiles } from '../../trading/risk/limits/profiles';
import type { OrderMarket } from '../../trading/risk/types';
import type { FollowServices } from '../lane/followed-accounts';
import type { LaneServices } from '../lane/lanes';
import type { PricedBracket, Quote } from '../venue/types';
import type { createIbkrCore } from './core';
import type { RelayOrder } from './snapshot';

/** The contract of an order; of a micro future, the relay's whole row. */
export type Instrument = Pick<IbkrContractRow, 'symbol' | 'conId' | 'exchange'> & Partial<IbkrContractRow>;

/** A contract of an account. */
export interface Target<Contract = Instrument> {
  account: string;
  instrument: Contract;
}

/** An order as the relay takes it. */
export interface PlainOrder {
  side: RelayOrder['side'];
  type: RelayOrder['type'];
  quantity: number;
  /** The limit, the trigger or the trailing distance; null at market. */
  price?: number | null;
  /** The limit of a stop limit. */
  limit?: number | null;
}

/** An order that leaves without the ticket's preview. */
export interface DirectOrder extends PlainOrder {
  /** The exits of an idea. */
  exits?: { stop: number; target: number };
  /** The exits that were prepared on the chart. */
  entryBrackets?: PricedBracket[];
  /** The latest quote, which an entry with exits needs at market and on a stop. */
  readReference?(): Quote | undefined;
}

/** An order with its account and contract. */
export interface OrderBody extends PlainOrder {
  account: string;
  conId: number;
  exchange: string;
  /** Of a stock or a micro future only. */
  symbol?: string;
  secType?: 'STK';
}

/** What IBKR trading needs of the panel. Accounts are named by their ids. */
export interface IbkrServices
  extends FollowServices,
    Pick<LaneServices, 'review' | 'dismissReview' | 'changed'> {
  profiles: Pick<RiskProfiles, 'profile' | 'load' | 'live' | 'runEntry'>;
  /** That market as the order rules read it; with `false`, a market of which nothing is known. */
  orderMarket(known: boolean): OrderMarket;
  chartAccount(): string | undefined;
  /** Why the chart of a micro future doesn't take this order. */
  microObjection(body: OrderBody): string | undefined;
  /** Shows a result that no click has just asked for. */
  report(account: string, result: ActionResult): void;
}

/** What every IBKR operation works on. */
export type IbkrCore = ReturnType<typeof createIbkrCore>;
