import type { Contract } from '../../feeds/types';
import type { ActionResult } from '../action-result';
import type { RiskState } from '../risk/types';
import type { Side } from '../sides';
import type { BracketLevel } from '../targets/types';
import type { ZirivezAccount, ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../types';

/**
 * Why an account is followed: the chart trades on it, an armed group holds it, only its local levels remain, or it is
 * only read. Then its limits don't act.
 */
export type AccountRole = 'chart' | 'linked' | 'guarded' | 'read';

/** One account on one contract under one session. Scopes are compared by identity: never copy one. */
export interface ZirivezScope {
  readonly token: string;
  readonly contract: Contract;
  account: ZirivezAccount;
  role: AccountRole;
  /** The last price, else the close of the latest bar. */
  readonly lastPrice?: number;
  readonly tradePrice?: number;
  readonly tradeTime?: number;
  /** By how many ms this computer's clock is ahead of the trades' times. */
  readonly clockAhead: number;
  readonly feedReady: boolean;
  /** Since when, on the monotonic clock, the feed answers nothing though its socket looks alive. */
  readonly silentSince?: number;
}

/** One read of an account's open orders and positions. */
export interface ZirivezInventory {
  /** Those of the scope's contract. */
  orders: ZirivezOrder[];
  accountOrders: ZirivezOrder[];
  /** That of the scope's contract. */
  position?: ZirivezPosition;
  accountPositions: ZirivezPosition[];
  startedAt: number;
  /** When it began, by the steady clock. */
  begun: number;
  observedAt: number;
}

/** The account's record and the executions of its Globex day. Money is USD. */
export interface ZirivezStats {
  account?: ZirivezAccount;
  observedAt?: number;
  accountUnavailable?: boolean;
  balance?: number;
  session?: number;
  end?: number;
  /** Realised result of the day, net of costs; absent while its executions aren't known. */
  daily?: number;
  dailyObservedAt?: number;
  trades?: ZirivezTrade[];
}

/** Readings that tell of the same trades, and what the view's position was worth with them. */
export interface SettledReadings extends Partial<Pick<ZirivezInventory, 'position' | 'accountPositions'>> {
  stats?: ZirivezStats;
  openPnl?: number;
}

/** The take-profit or the stop of a position. */
export type ProtectionTag = 'TP1' | 'SL1';

/** A price for each of the two that is set. */
export type LocalLevels = Partial<Record<ProtectionTag, number>>;

/** All that is known of an account. The inventory's fields are absent until the first read. */
export interface BrokerView extends Partial<ZirivezInventory> {
  token: string;
  contract: Contract;
  account: ZirivezAccount;
  /** The position has gone and left orders behind. */
  flatWithOrders?: boolean;
  /** No position shows, but an order that has just left may have opened one. */
  maybeOpen: boolean;
  /** An order that has just left may work: `orders` needn't show it yet. */
  hasPlaced: boolean;
  localTargets?: LocalLevels;
  localExitRequested: boolean;
  /** Why a local stop cannot be armed at break-even. */
  localTargetBlocked?: string;
  tradePrice?: number;
  /** On this computer's clock. */
  tradeTime?: number;
  stats?: ZirivezStats;
  /** Only while an execution has reached some of balance, executions and positions: how they were before it. */
  before?: SettledReadings;
  stale: boolean;
  pending: boolean;
  closing: boolean;
  positionClosed: boolean;
  canSend: boolean;
  canProtect: boolean;
  /** A close starts with its own read: it needs no fresh view and doesn't wait for an entry. */
  canClose: boolean;
  risk?: RiskState;
}

/** The types of order that can be sent. */
export type OrderTypeKey = 'limit' | 'market' | 'stop-market' | 'trailing' | 'join-bid' | 'join-ask';

/** An entry as the trader or an automation asks for it. */
export interface ZirivezOrderRequest {
  /** An `OrderTypeKey`; any other is refused. */
  type: string;
  side: Side;
  quantity: number;
  limit?: number;
  stop?: number;
  trail?: number;
  levels?: readonly BracketLevel[];
  tp?: number;
  sl?: number;
  bracketUnit?: BracketLevel['unit'];
  /** This page arms TP1 and SL1 after the Market entry is filled. */
  localBracket?: boolean;
  /** The entry price from which a bracket drawn on the chart is measured. */
  chartBracketPrice?: number;
  requireOco?: boolean;
}

/** A protection that travels with an entry, in ticks signed from the entry price. */
export interface WireBracket {
  ticks: number;
  type: number;
}

/** The body of a placement, without the account and the tag. */
export interface OrderBody {
  contractId: string;
  type: number;
  side: number;
  size: number;
  limitPrice?: number;
  stopPrice?: number;
  trailPrice?: number;
  takeProfitBracket?: WireBracket;
  stopLossBracket?: WireBracket;
}

/** The prices of an amendment. */
export interface PriceFields {
  limitPrice?: number;
  stopPrice?: number;
}

/** The four requests that change something at VevozudU. */
export type WritePath = '/Order/place' | '/Order/modify' | '/Order/cancel' | '/Position/closeContract';

/** Why nothing was prepared; the caller shows it. */
export interface Refusal {
  error: string;
  /** There was nothing to do (the price is unchanged): not worth a line. */
  quiet?: boolean;
  /** The risk dialog has opened with it. */
  reviewed?: boolean;
}

interface Draft {
  scope: ZirivezScope;
  summary: string;
  error?: undefined;
}

/** An entry ready for confirmation. It can leave once. */
export interface ZirivezEntryDraft extends Draft {
  kind: 'entry';
  payload: OrderBody;
  /** One order for each slice of the bracket. */
  payloads: OrderBody[];
  requireOco?: boolean;
  ocoPending?: boolean;
  chartBracket?: boolean;
  /** It rests, and only reduces the position: it leaves without its bracket, and only while that holds. */
  bracketLeftOut?: boolean;
  /** TP1 and SL1 of a local bracket. */
  localLevels?: BracketLevel[];
  localPosition?: ZirivezPosition;
  /** The position off which it only takes contracts: it leaves as an exit, without a bracket. */
  reduces?: ZirivezPosition;
}

/** The move of a take-profit or stop that VevozudU holds. */
export interface ProtectionDraft extends Draft {
  kind: 'protection';
  path: '/Order/modify';
  protection: ProtectionTag;
  item: ZirivezOrder;
  position: ZirivezPosition;
  price: number;
  authorizedBody: { orderId: number } & PriceFields;
}

/** The close of the position together with the orders of its contract. */
export interface CloseDraft extends Draft {
  kind: 'close';
  path: '/Position/closeContract';
  body: { contractId: string };
  /** Absent while the account can't be read: the close takes whatever is open. */
  position?: ZirivezPosition;
  orderIds: ReadonlySet<number>;
  /** The protective order that was dragged across the market. */
  closeSource?: ZirivezOrder;
  closeAtMarket?: boolean;
}

/** The cancellation of one order, which asks for no confirmation, or its new price. */
export interface OrderChangeDraft extends Draft {
  kind: 'cancel' | 'modify';
  path: '/Order/cancel' | '/Order/modify';
  body: { orderId: number } & PriceFields;
  item: ZirivezOrder;
}

/** What can be done to a whole contract; "cancel-all" asks for no confirmation. */
export type ContractAction = 'reverse' | 'flatten' | 'cancel-all';

/** An action on the position and the orders of the contract as the trader saw them. */
export interface ContractDraft extends Draft {
  kind: ContractAction;
  position?: ZirivezPosition;
  orderIds: ReadonlySet<number>;
  /** The account couldn't be read: a flattening takes whatever is open. */
  unread?: boolean;
}

/** A close, a cancellation or an amendment. */
export type ManagementDraft = CloseDraft | OrderChangeDraft;

/** All that `send` takes. */
export type ZirivezDraft = ZirivezEntryDraft | ProtectionDraft | ManagementDraft | ContractDraft;

/** A level that this page is to watch. */
export interface LocalTargetDraft extends Draft {
  kind: 'local-target';
  position: ZirivezPosition;
  price: number;
  tag: ProtectionTag;
  closeOnCross: boolean;
  /** The stop was dragged across the market: arming it closes the position. */
  closeAtMarket?: boolean;
}

/** Where the stop goes at break-even, and which stops move. */
export type BreakEvenPlan =
  | { price: number; local: true; stops?: undefined; error?: undefined }
  | { price: number; local?: undefined; stops: ZirivezOrder[]; coverage: number; error?: undefined }
  | { error: string };

/** One account's order of a group, checked and not yet sent. */
export interface GroupedEntry {
  error?: undefined;
  /**
   * Ends the checks with the trader's answer to a warning, or repeats them when they are older than 10 s. Call it on all
   * before any sends.
   */
  recheck(): Promise<Refusal | undefined>;
  send(): Promise<ActionResult>;
}

/** How a line for the trader looks. */
export type MessageTone = '' | 'warn';

/** Whether an automation or a group's selection still stands. */
export type Active = () => boolean;
