import type { AccountHandlers } from '../../../feeds/zirivez/zirivez-hubs';
import type { Span } from '../../../market-time/types';
import type { RiskProfiles } from '../../risk/limits/profiles';
import type { BiasReview, OrderMarket } from '../../risk/types';
import type { SentOrders } from '../../sent-orders';
import type { ZirivezAccount, ZirivezPosition, ZirivezTrade } from '../../types';
import type { LastClicks } from '../orders/last-clicks';
import type { OwnOrders } from '../orders/own-orders';
import type { SentOrder } from '../orders/sent-orders';
import type { ContractGuard } from '../protection/guard';
import type { MessageTone, WritePath, ZirivezInventory, ZirivezScope, ZirivezStats } from '../types';
import type { Agreement } from './agreement';
import type { HeardPosition, KnownAccount, ToldOrder } from './open-now';
import type { createAccountSearch } from './stats';

/** A connection to the user hub. */
export interface HubConnection {
  close(): void;
}

/** What a controller works with. Nothing is optional: a guard that was forgotten doesn't compile. */
export interface ControllerServices {
  /** The account as it stands now; nothing while it isn't followed. Asked often. */
  context(): ZirivezScope | undefined;
  /** The trader counts on this account's guards, even while its session or its market is gone. */
  expected(): boolean;
  /** He has ended the session himself, and begun no other. */
  isSignedOut(): boolean;
  changed(): void;
  message(text: string, tone: MessageTone): void;
  /** Sound and notification. */
  alarm(text: string): void;
  profiles: Pick<RiskProfiles, 'profile' | 'live' | 'runEntry'>;
  /** Has the watch of the limits look at the accounts now. */
  checkLimits(): void;
  orderMarket(): OrderMarket;
  /** VevozudU's own maximum loss limit at this balance. */
  mll(balance: number | undefined): number | undefined;
  showRiskBlock(block: string | BiasReview): void;
  reviewBias(review: BiasReview): Promise<boolean>;
  dismissReview(): void;
  connectAccount(token: string, accountId: number, handlers: AccountHandlers): HubConnection;
  /** VevozudU no longer takes this token: the panel looks for a new session at once. */
  rejectSession(token: string): void;
  searchAccounts: ReturnType<typeof createAccountSearch>;
  sentOrders: SentOrders;
  lastClicks: LastClicks;
  ownOrders: OwnOrders;
  /** A contract as the trader knows it. */
  contractName(id: string): string;
  /** VevozudU itself keeps a take-profit and a stop beside each position of the account. */
  hasPositionBrackets(): boolean;
  /** Inside a VevozudU page only: throws unless the trader confirmed exactly this write. */
  authorizeWrite:
    | ((scope: ZirivezScope, path: WritePath, body: object, record: ZirivezAccount) => void)
    | undefined;
}

/** A read of orders and positions for the view. */
export interface InventoryRead {
  abort: AbortController;
  done: Promise<void>;
  startedAt: number;
  /** The connection that would have told of any change since, and how many it had told. */
  socket?: HubConnection;
  revision: number;
  snapshot?: ZirivezInventory;
}

/** A close by hand that VevozudU has accepted and the reads have yet to show. */
export interface ManualClose {
  position: ZirivezPosition;
  checks: number;
  positionUpdates: number;
  /** On the monotonic clock. */
  acknowledgedAt: number;
  timing: string;
  positionClosed: boolean;
}

/** Orders just placed, for which the lists are read a few more times. */
export interface VisibilityWatch {
  orders: Map<number, { type: number; before?: ZirivezPosition }>;
  attempt: number;
  /** Both on the monotonic clock. */
  dueAt: number;
  expiresAt: number;
}

/** The executions of one Globex day. */
export interface Ledger {
  session?: Span;
  /** Those of the last read; absent while they aren't known. */
  base?: Map<number, ZirivezTrade>;
  /** What the hub has told since. */
  updates: Map<number, { trade: ZirivezTrade; receivedAt: number }>;
}

/** All that is known under one scope. Another scope gets a new record, so late answers fall on the old one. */
export interface Connection {
  readonly scope: ZirivezScope;
  /** Aborted when the scope ends. */
  readonly ended: AbortController;
  view?: ZirivezInventory & { flatWithOrders: boolean };
  stale: boolean;
  /** Until when no read starts; this and the times of the reads are on the monotonic clock. */
  cooldown: number;
  read?: InventoryRead;
  readAhead?: InventoryRead;
  lastReadAt: number;
  readWantedAt?: number;
  pacedRead?: { at: number; cancel(): void };
  visibility?: VisibilityWatch;
  manualClose?: ManualClose;

  feed?: HubConnection;
  /** Executions come by themselves. */
  realtime: boolean;
  /** The connection through which every change of orders and positions comes. */
  inventorySocket?: HubConnection;
  /** Since when it has told of them, on the monotonic clock. */
  heardFrom?: number;
  revision: number;
  /** The `revision` at which the view's read began. */
  viewRevision: number;
  revisions: Map<string, string>;
  reconnectDelay: number;

  stats?: ZirivezStats;
  agreement?: Agreement;
  ledger: Ledger;
  /** The balance until its last change, to count with the result that it was known with, on the monotonic clock. */
  formerBalance?: { balance: number; daily?: number; until: number };
  /** When the hub last told of the account; this and the times of the statistics' reads are on the monotonic clock. */
  accountEventAt: number;
  statsRead?: Promise<void>;
  nextStatsAt: number;
  statsBackoffUntil: number;
  reconcileQueued: boolean;
  executionDue: boolean;
  executionReconciledAt: number;

  /** On the monotonic clock, as is that of the next close for its duration. */
  nextRiskExitAt: number;
  durationClose?: { key: string; nextAt: number };
}

/** Who may write now. */
export interface Lane {
  /** The operation under way; it never rejects. */
  running?: Promise<void>;
  /** While exits wait for their turn or run: settles when the last of them has ended. */
  exits?: Promise<void>;
  /** Aborted, and replaced, to call back everything that hasn't left. */
  withdrawal: AbortController;
  /** The exit under way. */
  exit?: ExitUnderWay;
  /** When the last close of this window left. */
  closedAt?: number;
  /** Since when this page has run without sleep, on the monotonic clock, and when it was last seen to, on both clocks. */
  awake?: { since: number; steady: number; wall: number };
  /** By contract, the last exit whose position may still be open. */
  readonly followed: Map<string, FollowedExit>;
}

/** An exit from the moment it begins. */
export interface ExitUnderWay {
  /** On the monotonic clock. */
  readonly askedAt: number;
  /** When its close went on the wire, on the monotonic clock. */
  leftAt?: number;
  /** What it has sent to take off a part of the position. */
  part?: SentOrder;
  /** The page's own guards ask for it, and do so anew after a start. */
  readonly automatic: boolean;
  /** When the session ends before its close could leave, it starts anew with the next one. */
  readonly startsAnew: boolean;
  /** That has happened. */
  isSignedOut?: boolean;
}

/** How an exit stands whose position may still be open. */
export type ExitStanding =
  /** It hasn't got out. */
  | 'refused'
  /** Nobody can tell yet what it has done. */
  | 'unclear'
  /** The end of the session has cut it off, and it starts anew if the next one comes in time. */
  | 'cut-off'
  /** It has left its position to another close, which has yet to fill. */
  | 'relying'
  /** VevozudU has accepted it, and has yet to fill it. */
  | 'filling';

/** An exit that is followed until its position is off. */
export interface FollowedExit {
  contractId: string;
  /** Account and contract, in words. */
  label: string;
  standing: ExitStanding;
  /** That which it was to close, as last read. */
  position?: ZirivezPosition;
  /** By the exchange's time. */
  askedAt: number;
  reason: string;
  /** Until then, on the monotonic clock, it may still turn out that it went well. */
  quietUntil: number;
  /** Its close was on the wire. */
  hasLeft: boolean;
  /** The page's own guards have asked for it, and do so anew after a start. */
  automatic: boolean;
  /** It was to take off only what these orders would. */
  parts: SentOrder[];
  /** The trader has heard of it. */
  isTold?: boolean;
  /** The position of which another warning has told the trader meanwhile. */
  toldOf?: ZirivezPosition;
  /** What was shown then: another view tells whether it still matters. */
  seen?: ZirivezInventory;
}

/** The state of one account's controller. All but `connection` outlives a change of session or contract. */
export interface Core {
  readonly accountId: number;
  readonly services: ControllerServices;
  /** What follows each event; the controller decides, so that reading knows nothing of sending. */
  readonly after: {
    /** Any read, also one inside an operation, and when it began, on the monotonic clock. */
    observed(read: ZirivezInventory, begunAt: number): void;
    /** A read for the view has ended, well or not. */
    read(): void;
    executions(): void;
    operation(): void;
    /** Something that is guarded has changed. */
    guard(): void;
  };
  connection?: Connection;
  /** The last read that came back, and what the hub has told of each contract's position. */
  known?: KnownAccount;
  heard?: Map<string, HeardPosition>;
  /** What VevozudU has told last of each order, working or over. */
  readonly toldOrders: Map<number, ToldOrder>;
  /** When VevozudU has said of an order that it is over, on the monotonic clock. */
  readonly ended: Map<number, number>;
  readonly lane: Lane;
  /** Starts of the paced reads of the last minute. */
  pacedReads: number[];
  /** The account as the texts name it. */
  label?: string;
  /** When the account was last in sight, or not wanted there, on the monotonic clock. */
  inSightAt?: number;
  /** When the account's limits were last seen to guard an open position, on the monotonic clock. */
  guardedAt?: number;
  /** It has limits that close a position, as last judged: without a session nobody can tell. */
  isLimited?: boolean;
  /** By contract id. */
  readonly guards: Map<string, ContractGuard>;
  sent: SentOrder[];
  /** When the orders that were sent may next be searched for, on the monotonic clock. */
  nextSearchAt?: number;
  /** When this page first met the account, and how often it has looked at what an earlier page had sent. */
  metAt?: number;
  surveyed?: number;
  /** The newest print, and when the one before was followed by a newer, on the monotonic clock. */
  lastPrint?: { contractId: string; time: number; advancedAt?: number };
}

/** The first wait before the hub is opened again, in ms. */
export const firstReconnectDelay = 1000;

/** A scope of which nothing is known yet. */
export function newConnection(scope: ZirivezScope): Connection {
  return {
    scope,
    ended: new AbortController(),
    stale: false,
    cooldown: 0,
    lastReadAt: 0,
    realtime: false,
    revision: 0,
    viewRevision: 0,
    revisions: new Map(),
    reconnectDelay: firstReconnectDelay,
    ledger: { updates: new Map() },
    accountEventAt: Number.NEGATIVE_INFINITY,
    nextStatsAt: 0,
    statsBackoffUntil: 0,
    reconcileQueued: false,
    executionDue: false,
    executionReconciledAt: Number.NEGATIVE_INFINITY,
    nextRiskExitAt: 0,
  };
}
