import type { Contract, LiveMarketState } from '../../feeds/types';
import type { AccountKey, Broker } from '../accounts/account-key';
import type { ActionResult } from '../action-result';
import type { OrderLevel } from '../chart-orders/types';
import type { CheckTime } from '../check-time';
import type { Side } from '../sides';
import type { GroupedLinks } from './grouped-links';
import type { GroupState } from './linked-group';
import type { Operations } from './operations';

/** An account that may join a group. */
export interface GroupedAccount {
  key: AccountKey;
  label: string;
  /** It may send now. */
  available: boolean;
}

/** The armed group. It is compared by identity: arming again makes another one. */
export interface LinkedGroup {
  /** In the order in which they were ticked. */
  keys: readonly AccountKey[];
  leader: AccountKey;
  /** Hundredths of the leader's quantity. */
  ratios: ReadonlyMap<AccountKey, number>;
  /** Each broker's `connection` when the group was armed. */
  connections: Partial<Record<Broker, string>>;
}

/** An entry for all accounts of a group, with the leader's quantity. */
export interface GroupOrder {
  side: Side;
  type: 'market' | 'limit' | 'stop-market' | 'stop-limit' | 'trailing' | 'join-bid' | 'join-ask';
  quantity: number;
  limit?: number;
  stop?: number;
  /** Always the trigger price of a trailing stop; a broker that wants a distance converts it. */
  trail?: number;
  requireOco?: boolean;
  /** Why nothing of it may open a position, as with a TP/SL that is prepared for the chart's account. */
  objection?: string;
}

/** One account's share of a grouped entry. */
export interface GroupLine extends GroupedAccount {
  quantity: number;
}

/** An order that has passed its account's checks and has not left yet. */
export interface GroupLeg {
  key: AccountKey;
  label: string;
  quantity: number;
  /** When the account was read for these checks. */
  checkedAt: number;
  /** Runs the checks again on a new read, keeping what the trader has approved. Gives the refusal, if any. */
  recheck(): Promise<ActionResult | undefined>;
  send(): Promise<ActionResult>;
}

/** What is done on every account of a group. */
export type GroupAction = 'cancel-all' | 'flatten' | 'reverse';

/** The orders that one grouped entry left at its accounts. */
export interface GroupedOrderLink {
  contract: string;
  symbol?: string;
  /** The IBKR relay's mode. */
  mode?: string;
  orders: ReadonlyMap<AccountKey, number | string>;
}

/** A management of some accounts of one broker. */
export interface GroupTask {
  action: GroupAction;
  accounts: GroupedAccount[];
  contract: Pick<Contract, 'id' | 'name'>;
  /** With a link, only its orders are cancelled. */
  link?: GroupedOrderLink;
  active(): boolean;
}

/** One account's answer to a management. */
export interface GroupAnswer {
  label: string;
  result: ActionResult;
}

/** The result of an operation of the group. */
export interface GroupResult extends ActionResult {
  /** What each account has answered; absent when the whole operation was refused. */
  answers?: readonly GroupAnswer[];
  /** Not every account has accepted. */
  partial?: boolean;
  /** It was a second click on a Market order that is still on its way: there is nothing to tell. */
  isRepeated?: boolean;
}

/** What the chart draws of one account of the group. */
export interface GroupChartRow extends GroupedAccount {
  /** The quantity is negative for a short. */
  position?: { quantity: number; average: number };
  /** The account can't be read: without a position it need not be flat. */
  isUnread?: boolean;
  /** Its working orders, each with a line that has no controls. */
  orders: { id: number | string; line: OrderLevel }[];
}

/** How a broker takes part in groups. */
export interface GroupBroker {
  broker: Broker;
  accounts(): GroupedAccount[];
  /** VevozudU's token, the IBKR relay's mode: a group armed under another one sends no entry. */
  connection(): string | undefined;
  /** Another `connection` ends a group that holds one of its accounts. */
  endsWithConnection?: boolean;
  /** Why its accounts can't trade this contract. */
  readiness?(contract: Contract): string | undefined;
  /** Why the chart can't hand an entry to the group now, as with a TP/SL prepared for its own account. */
  chartObjection?(): string | undefined;
  /** Why this entry can't go to these accounts, before anything is read. */
  objection?(lines: GroupLine[], order: GroupOrder): string | undefined;
  /**
   * What sends an account's share of a Market order by the road of a single account's exit; nothing when the share does
   * anything but take contracts off the position. Where none is seen it reads, for as long as an exit would.
   */
  exit(line: GroupLine, order: GroupOrder): Promise<(() => Promise<ActionResult>) | undefined>;
  /** Checks every line and sends nothing. A refusal names its account. */
  prepareGroup(
    lines: GroupLine[],
    order: GroupOrder,
    active: () => boolean,
    time: CheckTime,
  ): Promise<GroupLeg[] | ActionResult>;
  /**
   * Why the account's known orders keep its position from being reversed; nothing for a flat account. It reads only to
   * make sure of an objection.
   */
  reversalObjection?(account: GroupedAccount): Promise<string | undefined>;
  manage(task: GroupTask): Promise<GroupAnswer[]>;
  /** Absent while the account's orders and position in the shown contract aren't known. */
  chartRow(account: GroupedAccount): GroupChartRow | undefined;
}

/** What the operations of a group work on. */
export interface GroupContext {
  state: GroupState;
  operations: Operations;
  links: GroupedLinks;
  /** In the order in which their accounts are listed. */
  brokers: readonly GroupBroker[];
  /** The accounts that may join a group; none during a replay. */
  accounts(): GroupedAccount[];
  chartAccount(): AccountKey | undefined;
  market(): LiveMarketState | undefined;
  contracts(): readonly Contract[];
  isReplay(): boolean;
  /** "Placer TP/SL sur le graphique" is ticked. */
  visualBracket(): boolean;
  /** Says what is under way. */
  progress(text: string): void;
}
