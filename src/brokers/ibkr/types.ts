import type { IbkrContractRow } from '../../feeds/relays/ibkr-contracts';
import type { LiveMarketState } from '../../feeds/types';
import type { RiskProfiles } from '../../trading/risk/limits/profiles';
import type { OrderMarket, ReviewBias } from '../../trading/risk/types';
import type { Lanes } from '../lane/lanes';
import type { IbkrAccounts } from './accounts';
import type { Dangers } from './orders/dangers';
import type { IbkrRelaySnapshot, RelayOrder } from './snapshot';

/** The contract of an order; of a micro future, the relay's whole row. */
export type Instrument = Pick<IbkrContractRow, 'symbol' | 'conId' | 'exchange'> & Partial<IbkrContractRow>;

/** Whether an operation is still wanted as it was prepared. */
export type Active = () => boolean;

/** What the caller means by an order. */
export type Intent = 'open' | 'close' | 'reverse';

/** A price with the time at which it was quoted. */
export interface Mark {
  price: number;
  time: number;
}

/** Contracts that share a stop and a target; a side that isn't used is null or absent. */
export interface Tranche {
  quantity: number;
  stop?: number | null;
  target?: number | null;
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
  /** Exits are attached: those of an idea, or with `entryBracket` those prepared on the chart. */
  bracket?: boolean;
  entryBracket?: boolean;
  stop?: number | null;
  target?: number | null;
  entryBrackets?: Tranche[];
  reference?: number;
  referenceTime?: number;
  readReference?(snapshot: IbkrRelaySnapshot): Mark | undefined;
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

/** One more contract for a position that the relay protects. */
export interface ProtectedAddPlan {
  positionQuantity: number;
  entryPrice: number;
  stop: number | null;
  target: number | null;
  reference: number;
  side: RelayOrder['side'];
  type?: 'MKT' | 'LMT';
  price?: number | null;
  /** False keeps the prices of the stop and the target. */
  rebase?: boolean;
}

/** A new stop or target for a whole position. */
export interface ProtectionLevels {
  positionQuantity: number;
  stop?: number | null;
  target?: number | null;
  breakEven?: boolean;
}

/** Tiers of exits for a position that has no working order. */
export interface PositionBracketsDraft {
  positionQuantity: number;
  entryPrice: number;
  positionBrackets: Tranche[];
}

/** What the chart's own rules say of an order that was typed or sent elsewhere. */
export interface ChartRoutes {
  /** A TP/SL is prepared for it, or it adds to a protected position. */
  needsProtection(body: OrderBody): boolean;
  /** Sends it as a protected add; false when it is none. */
  takeProtectedAdd(body: OrderBody): boolean;
}

/** What IBKR trading needs of the panel. Accounts are named by their ids. */
export interface IbkrServices {
  profiles: Pick<RiskProfiles, 'profile' | 'load' | 'live' | 'runEntry'>;
  review: ReviewBias;
  dismissReview(key: string): void;
  /** The live market; none during a replay. */
  market(): LiveMarketState | undefined;
  /** That market as the order rules read it; with `false`, a market of which nothing is known. */
  orderMarket(known: boolean): OrderMarket;
  chartAccount(): string | undefined;
  groupInForce(): boolean;
  needsProtection: ChartRoutes['needsProtection'];
  /** Rings a danger once. */
  alarm(text: string): void;
  /** An operation has begun or ended. */
  changed(): void;
}

/** What every IBKR operation works on. */
export interface IbkrCore {
  readonly accounts: IbkrAccounts;
  readonly services: IbkrServices;
  readonly lanes: Lanes;
  readonly dangers: Dangers;
}
