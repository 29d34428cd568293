import type { TechnicalSource } from '../../chart/series/unit-source';
import type { BiasFilterSettings, BiasReader } from '../../journal/outlook/types';
import type { EntryFilters } from '../../tables-alerts/conditions/entry-filter';
import type { Side } from '../sides';

// Profiles

/** A VevozudU account id (as a number or its text), "ibkr:…", "rithmic:…", or "replay". */
export type ProfileId = string | number;

/** A loss limit or a gain target; 0 is off. */
export interface RiskLimit {
  value: number;
  /** "percent" is per cent of the reference balance. */
  unit: 'usd' | 'percent';
}

/** What a reached limit does. */
export type RiskAction = 'liquidate' | 'liquidate-block';

/** The conditions of one unit that refuse entries, by side. */
export interface TechnicalRuleRow {
  timeframe: string;
  buy: readonly string[];
  sell: readonly string[];
}

/** The one rule on the 200 averages that older profiles hold. */
export interface SingleTechnicalRule {
  timeframe: string;
  average: string;
  buy: string;
  sell: string;
}

/** The technical rules as they may be stored. */
export type TechnicalRule = readonly TechnicalRuleRow[] | SingleTechnicalRule;

/** What the trader set for an account. Actions are stored texts: read them with `riskLiquidationAction`. */
export interface RiskConfig extends BiasFilterSettings, EntryFilters {
  trade?: RiskLimit;
  daily: RiskLimit;
  gain: RiskLimit;
  maximum: RiskLimit;
  /** USD; fixed once `referenceSource` is set. */
  reference?: number;
  referenceSource?: 'account';
  /** The longest life of a position, in ms. */
  duration: number;
  contracts: number;
  dailyTrades: number;
  weeklyTrades: number;
  tradeAction?: string;
  dailyAction?: string;
  gainAction?: string;
  maximumAction?: string;
  zirivezMllMode?: 'automatic';
  /** Older form of `zirivezMllMode`. */
  zirivezMll?: number;
  zirivezMllAction?: string;
  blockLosingAdds?: boolean;
  /** Older form of `blockLosingAdds`. */
  blockLosingLong?: boolean;
  technical?: TechnicalRule;
}

/** The limits that cover a whole account. */
export type AccountRuleKey = 'daily' | 'gain' | 'maximum';

/** What reached limits left behind. A number is the start of the trading day for which the lock holds. */
export interface RiskLocks {
  daily?: number | true;
  gain?: number | true;
  /** The day on which that rule has blocked: a milder action counts from the next. */
  dailyBlock?: number;
  gainBlock?: number;
  /** `true` holds until the maximum's basis changes. */
  maximum?: number | true;
  trade?: number;
  /** The position whose own loss limit was reached. */
  tradeExit?: { contractId: string; positionKey: string; session: number; blocked: boolean; limit: number };
  /** The day on which a rule that only liquidates has done so. */
  liquidated?: Partial<Record<AccountRuleKey, number>>;
}

/** The ends of the pause and of the settings lock. Nothing shortens them. */
export interface RiskGuards {
  pauseUntil?: number;
  settingsUntil?: number;
}

/** An account's settings as this window knows them; the object stays the same while its fields change. */
export interface RiskProfile {
  readonly ready: boolean;
  /** No read has succeeded, and the last one failed. */
  readonly failed: boolean;
  /** What is stored makes no sense: only new settings make the account usable again. */
  readonly damaged: boolean;
  /** The end of the latest attempt to read it; never fails. */
  readonly loaded: Promise<void>;
  readonly saving: boolean;
  readonly config: RiskConfig;
  readonly locks: RiskLocks;
  readonly guards: RiskGuards;
}

// Evaluation

/** An open position with its open result in USD. */
export interface RiskPosition {
  contractId: string;
  /** Changes when the position is closed and opened again. */
  positionKey: string;
  pnl?: number;
}

/** What a broker reads of an account, in USD. */
export interface RiskMetrics {
  accountBalance?: number;
  /** The balance and the open result. */
  equity?: number;
  /** The realised and the open result of the trading day. */
  dailyPnl?: number;
  /** Start of the trading day. */
  session?: number;
  /** The readings are fresh and of this day. */
  available: boolean;
  zirivez?: { mll?: number };
  /** Absent while the positions aren't known. */
  tradePositions?: readonly RiskPosition[];
}

/** The readings with the reference balance against which per cents are taken. */
export interface RiskReadings extends RiskMetrics {
  reference?: number;
  /** VevozudU's own loss limit is the maximum. */
  automatic?: boolean;
}

/** An exit that a limit demands. */
export interface RiskLiquidation {
  key: AccountRuleKey | 'trade';
  action?: RiskAction;
  limit: number;
  /** The margin that was left to the limit. */
  delta: number;
  label: string;
  session: number;
  /** Entries stay refused afterwards. */
  blocked: boolean;
  /** Of the per-trade limit only. */
  contractId?: string;
  positionKey?: string;
}

/** A state without amounts: no limit is set, the settings can't be read, or they exceed the account. */
export interface BareRiskState {
  active: boolean;
  /** The French text that refuses entries. */
  reason?: string;
  ready?: undefined;
  /** There may be limits, but none of them is enforced. */
  unenforced?: true;
  liquidation?: undefined;
  mll?: number;
  mllUnavailable?: boolean;
  dailyLocked?: boolean;
  pauseUntil?: number;
}

/** The limits of an account in USD (0 when off) and where it stands. */
export interface FullRiskState {
  active: true;
  /** The French text that refuses entries, or "". */
  reason: string;
  /** The readings that the limits need are there. */
  ready: boolean;
  unenforced?: undefined;
  daily: number;
  gain: number;
  maximum: number;
  trade: number;
  dailyPnl?: number;
  totalPnl: number;
  dailyLocked: boolean;
  gainLocked: boolean;
  maximumLocked: boolean;
  tradeLocked: boolean;
  mll?: number;
  mllUnavailable: boolean;
  liquidation?: RiskLiquidation;
  pauseUntil?: number;
}

/** Whether an account may enter and must leave. `ready !== undefined` tells the state that has amounts. */
export type RiskState = BareRiskState | FullRiskState;

/** An account whose limits are enforced from this window. */
export interface WatchedAccount {
  id: ProfileId;
  /** Nothing while the account isn't watched. */
  metrics(): RiskMetrics | undefined;
  /** It has a position or a working order, or that isn't known. */
  exposed(): boolean;
  /** No exit can start now: another runs, or the pause after the last attempt isn't over. */
  busy(): boolean;
  /** Cancels and closes what the rule concerns. True when nothing of it is left: the watch then records that. */
  exit(rule: RiskLiquidation): Promise<boolean>;
}

// Orders

/** A working order with its remaining quantity. */
export interface RiskOrder {
  id: string | number;
  contractId: string;
  side: Side;
  quantity: number;
  /** Of a position's target and stop only one fills, so each kind may cover the whole position. */
  kind?: 'limit' | 'stop';
}

/** A new order with what the account holds and has done. */
export interface OrderRiskQuery {
  /** Signed quantities by contract. */
  positions: ReadonlyMap<string, number>;
  orders?: readonly RiskOrder[];
  /** The time of each entry order's first fill; absent when the history isn't known. */
  entries?: ReadonlyMap<string | number, number>;
  now: number;
  session: number;
  week: number;
  contractId: string;
  side: Side;
  quantity: number;
  /** How many orders the entry sends. */
  parts?: number;
}

/** An order as the rules on the market see it. */
export interface CheckedOrder {
  side: Side;
  quantity: number;
  /** The signed position in the order's contract. */
  position: number;
  averagePrice?: number;
  /** What the other working orders of this contract and side still have to fill. */
  working?: number;
  /** It changes an order that stands. */
  amendment?: boolean;
}

/** The market of an order. */
export interface OrderMarket {
  /** Only a fresh one. */
  price?: number;
  source(unit: string): TechnicalSource | undefined;
  /** Nothing without a recent price. */
  bias(): BiasReader | undefined;
  /** The journal has no bias for stocks. */
  stock?: boolean;
}

/** What the review of a bias shows. */
export interface BiasReview {
  /** "warn" asks; anything else only tells. */
  mode?: string;
  title?: string;
  message: string;
  /** One line that describes the order. */
  order?: string;
  horizons?: readonly ReviewedHorizon[];
  question?: string;
}

/** The bias of a horizon with its arguments. */
export interface ReviewedHorizon {
  label: string;
  conflict?: boolean;
  bias?: { label?: string; context?: string; arguments?: readonly { direction?: number; text: string }[] };
}

/**
 * Shows a review. True only when the trader confirmed a warning. With the account of the order, exits of other accounts
 * leave the review open.
 */
export type ReviewBias = (
  request: BiasReview,
  options?: { preview?: boolean; account?: ProfileId },
) => Promise<boolean>;

/** The warning that the trader has accepted for an entry, kept over its slices. */
export interface BiasApproval {
  signature?: string;
  /** A slice has left: the entry can't start over. */
  transmitted?: boolean;
  /** Runs the question: the time that the trader takes for it is no time of the order's checks. */
  aside?<Answer>(ask: () => Promise<Answer>): Promise<Answer>;
}

// The settings dialog

/** Who holds an account. */
export type RiskAccountKind = 'replay' | 'ibkr' | 'rithmic' | 'zirivez';

/** What the risk settings need of a broker, or of the replay. Ids come as texts. */
export interface RiskBroker {
  kind: RiskAccountKind;
  /** Its account that the chart trades on; the replay answers "replay" while it runs. */
  chartAccount(): ProfileId | undefined;
  /** The account's name without the broker's; of a Rithmic account its whole label. */
  name(id: string): string | undefined;
  /** USD; of the replay its starting balance. */
  balance(id: string): number | undefined;
  /** Reads the account afresh when the dialog opens, and gives its balance. */
  loadBalance?(id: string, grouped: boolean): Promise<number | undefined>;
  /** Fails in French while something could still open a position during a pause. */
  verifyPause(id: string): Promise<void>;
  /** New settings are stored: enforce them at once. */
  saved(id: string, before: RiskConfig, after: RiskConfig): void;
}

/** An account whose settings are opened from the list of linked accounts. */
export interface GroupRiskScope {
  account: ProfileId;
  /** That list is still open with the same edit, and holds the account. */
  isCurrent(): boolean;
}
