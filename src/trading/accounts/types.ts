import type { ActionResult } from '../action-result';
import type { AccountKey, Broker } from './account-key';

/** What a broker offers in the account picker. */
export interface AccountSource {
  broker: Broker;
  /** The heading of its accounts. */
  label(): string;
  accounts(): { key: AccountKey; text: string }[];
}

/** An open position, as far as its last good read tells. */
export interface ShownPosition {
  contract: string;
  /** Tells it from any other position in its contract, whatever becomes of its size. */
  trade: string;
  /** Its size and contract in words. */
  text: string;
  /** It lacks a stop, in whole or in part. */
  isBare: boolean;
}

/** What an account holds, as far as its last good read tells. */
export interface AccountHolding {
  /** The account in words. */
  name: string;
  positions: readonly ShownPosition[];
  /** Orders work that may open one. */
  hasOrders: boolean;
  /** The trader has set limits that close a position, as long as a window watches the account. */
  isLimited: boolean;
  /** When that read began, by the steady clock. */
  readAt: number;
}

/** The chart's account has become another one, or none. */
export interface AccountChange {
  key?: AccountKey;
  before?: AccountKey;
  /** The trader chose it in the picker; else it went with its session, came back, or a ticket chose it. */
  byTrader: boolean;
}

/** What the trader is about to do that may leave a position without this page's watch. */
export type Departure =
  'account' | 'contract' | 'feed' | 'replay' | 'window' | 'disconnect' | 'group' | 'relay' | 'update';

/**
 * Says in French sentences what this page guards now and would stop guarding after the departure. `kept` are the accounts
 * that the chart or a group still trades on when the trader leaves another one.
 */
export type GuardedReader = (departure: Departure, kept: readonly AccountKey[]) => string[];

/** What the broker bar does to the whole position and all orders of the shown contract. */
export type BarAction = 'cancel' | 'flat' | 'reverse';

/** An account at a relay together with the contract that the chart shows. */
export interface BrokerChartScope {
  /** The account's id in a question. */
  id: string;
  symbol: string;
  /** Equal for as long as account, contract, mode and relay are the same. */
  identity: string;
  /** The live market record: another load makes another scope. */
  state: object;
  canSend: boolean;
  canCancel: boolean;
  /** A close may be tried, also while the account can't be read. */
  canClose: boolean;
}

/** How a broker other than VevozudU is traded from the chart's bar. */
export interface BarBroker {
  broker: Exclude<Broker, 'zirivez'>;
  /** Absent while the shown contract can't be traded on this account. */
  scope(key: AccountKey): BrokerChartScope | undefined;
  /** The bar's words on the contract and the account's state. */
  describe(key: AccountKey): string;
  /** While nobody can tell what the account holds: why, where `describe` has no room for it. */
  unread(key: AccountKey): string | undefined;
  /** Its cancels need no confirmation. */
  cancelsAtOnce?: boolean;
  manage(action: BarAction, key: AccountKey, active: () => boolean): Promise<ActionResult>;
}
