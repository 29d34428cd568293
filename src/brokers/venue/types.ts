import type { LiveMarketState } from '../../feeds/types';
import type { AccountKey } from '../../trading/accounts/account-key';
import type { BarAction } from '../../trading/accounts/types';
import type { ActionResult } from '../../trading/action-result';
import type { CheckTime } from '../../trading/check-time';
import type { GroupAnswer, GroupLeg, GroupLine, GroupTask } from '../../trading/groups/types';
import type { IbkrRelaySnapshot, RelayOrder, RelayPosition } from '../ibkr/snapshot';

/** An order row of either relay: IBKR numbers its orders and contracts, Rithmic names them. */
export interface VenueOrder extends Omit<RelayOrder, 'id' | 'conId'> {
  id: number | string;
  conId: number | string;
}

/** A position row of either relay. */
export interface VenuePosition extends Omit<RelayPosition, 'conId'> {
  conId: number | string;
}

/** Where an order goes: an account at a relay, and its instrument for the market that the chart showed. */
export interface RelayScope {
  provider: 'IBKR' | 'Rithmic';
  key: AccountKey;
  /** What the rows name as their `account`: IBKR's id, Rithmic's key. */
  id: string;
  /** IBKR's whole contract row; at Rithmic the chart's symbol and its one-digit-year expiry. */
  contract: { symbol: string; conId: number | string; tickSize?: number };
  state: LiveMarketState;
  /** "live" or "paper"; Rithmic's system. */
  mode?: string;
  port?: number;
}

/** What an account holds in the chart's instrument, and what may be sent. It is made anew for each question. */
export interface BrokerChartContext {
  provider: 'IBKR' | 'Rithmic';
  /** Absent on the chart of a stock or a micro future while no IBKR account is chosen. */
  id?: string;
  /** The account in the ladder's ticket. */
  label: string;
  /** Absent while the relay has not confirmed the instrument. */
  scope?: RelayScope;
  position?: VenuePosition;
  /** Its working orders. */
  orders: readonly VenueOrder[];
  /** The account can't be read: what it shows is old, or nothing at all. */
  isUnread: boolean;
  equity?: boolean;
  /** The root of a micro future. */
  micro?: string;
  /** Why the chart of a micro future takes no order. */
  orderUnavailable?: string;
  /** Why the account can't trade: the relay's state, a failed read. */
  access?: string;
  /** What the IBKR relay last told; absent at Rithmic. */
  snapshot?: IbkrRelaySnapshot;
  canMove: boolean;
  /** These two tell the account's state alone, whatever operation is under way. */
  canSend: boolean;
  canCancel: boolean;
  /** A close may be tried, also while the account can't be read. */
  canClose: boolean;
}

/** An order with its prices on the grid. */
export interface RelayEntry {
  side: 'BUY' | 'SELL';
  type: 'MKT' | 'LMT' | 'STP' | 'STP LMT' | 'TRAIL';
  quantity: number;
  /** The limit, a stop's trigger, or a trailing stop's distance in points; null at market. */
  price: number | null;
  /** The limit of a stop limit. */
  limit: number | null;
  /** Where a trailing stop starts. */
  trigger?: number;
}

/** A price with the time at which it was seen. */
export interface Quote {
  price: number;
  time: number;
}

/** Contracts of an entry that share their exits, as distances from the entry. */
export interface EntryLot {
  quantity: number;
  targetTicks?: number;
  stopTicks?: number;
}

/** Contracts that share their exits, as prices. */
export interface PricedBracket {
  quantity: number;
  target: number | null;
  stop: number | null;
}

/** The exits that leave with an entry. Rithmic takes the distances, IBKR the prices. */
export interface EntryTiers {
  lots: EntryLot[];
  /** Empty for Rithmic. */
  brackets: PricedBracket[];
  /** A fresh quote, for an IBKR entry at market or on a stop. */
  readReference(): Quote | undefined;
}

/** An open position that may be protected now. */
export interface ProtectionContext {
  scope: RelayScope;
  /** Negative for a short. */
  quantity: number;
  average: number;
  reference: number;
}

/** New prices for a position's protections. */
export interface ProtectionLevels {
  target?: number;
  stop?: number;
  breakEven?: boolean;
}

/** Asked again after every wait: the operation is still wanted as it was prepared. */
export type Active = () => boolean;

/** An account of a relay. */
export interface RelayAccount {
  key: AccountKey;
  /** Its text in the picker. */
  text: string;
  /** Its name in a group; absent when it can't join one. */
  label?: string;
  /** It may send now. */
  available: boolean;
}

/**
 * What the chart, the ladder and the groups ask of a relay's broker. No operation raises, asks for a confirmation or
 * shows its result; each makes its own checks of risk and bias.
 */
export interface RelayOperations {
  /** Sends an entry at once. */
  place(scope: RelayScope, entry: RelayEntry, active: Active, tiers?: EntryTiers): Promise<ActionResult>;
  /**
   * What sends an order as an exit, and as nothing else by then; absent when it does anything but take off the position.
   * It reads for a moment when the last read shows none.
   */
  exit(scope: RelayScope, order: RelayEntry): Promise<(() => Promise<ActionResult>) | undefined>;
  /** Opens the broker's own ticket, filled with the entry. */
  openTicket(account: AccountKey | undefined, symbol: string, entry?: RelayEntry): void;
  move(
    scope: RelayScope,
    order: VenueOrder,
    price: number,
    active: Active,
    reference: () => number | undefined,
  ): Promise<ActionResult>;
  cancel(scope: RelayScope, order: VenueOrder, active: Active): Promise<ActionResult>;
  /** Places a protection, or moves the stop to break-even. */
  protect(
    position: ProtectionContext,
    levels: ProtectionLevels,
    active: Active,
    reference: () => number | undefined,
  ): Promise<ActionResult>;
  /** Acts on all orders and the whole position of the contract. `progress` takes French texts. */
  manage(
    action: BarAction,
    scope: RelayScope,
    active: Active,
    progress?: (text: string) => void,
  ): Promise<ActionResult>;
  /** Closes at market because a protection was dragged across the price; `crossed` says that it still is. */
  closeFromDrag(
    scope: RelayScope,
    position: { quantity: number; entryPrice: number },
    order: VenueOrder,
    active: Active,
    crossed: () => boolean,
  ): Promise<ActionResult>;
  /** Checks an entry for each line, at the line's quantity, in the shown contract. A refusal names its account. */
  prepareGroup(
    lines: GroupLine[],
    entry: RelayEntry,
    market: LiveMarketState,
    active: Active,
    time: CheckTime,
  ): Promise<GroupLeg[] | ActionResult>;
  manageGroup(task: GroupTask): Promise<GroupAnswer[]>;
}

/** A relay's broker behind the one venue. */
export interface RelayBroker extends RelayOperations {
  /** The heading of its accounts in the picker. */
  heading(): string;
  accounts(): RelayAccount[];
  /** Nothing when the relay doesn't list the account. */
  context(account: AccountKey | undefined, market: LiveMarketState): BrokerChartContext | undefined;
  /** The account's futures positions in whichever contract, as they were last read. */
  positions(account: AccountKey): readonly Pick<VenuePosition, 'symbol' | 'quantity'>[];
  /** The relay takes an entry with several tiers for this account. */
  takesTiers(account: AccountKey): boolean;
  /** It has the future of this name. */
  trades(contractName: string): boolean;
}

/** One more contract for a position whose TP and SL the IBKR relay holds. */
export interface ProtectedAddPlan {
  positionQuantity: number;
  entryPrice: number;
  stop: number | null;
  target: number | null;
  reference: number;
  side: 'BUY' | 'SELL';
  type: 'MKT' | 'LMT';
  price?: number;
  /** TP and SL keep their distance to the new average. */
  rebase: boolean;
}

/** A plan, or in French why there is none. */
export type Planned<Plan> = (Plan & { error?: undefined }) | { error: string };
