import type { MarketState } from '../../feeds/types';
import type { SizingAccount } from '../../journal/sizing/types';
import type { TradeIdea } from '../../journal/trade/types';
import type { AccountKey } from '../../trading/accounts/account-key';
import type { ActionResult } from '../../trading/action-result';
import type { Side } from '../../trading/sides';

/** Asked again after every wait: the order is still wanted as it was prepared. */
export type Still = () => boolean;

/**
 * Why an account takes no idea: an operation runs on it, it holds a position or an order in the contract, or anything
 * else. A running send ignores "busy" and nothing else, so "busy" is told only when nothing else is wrong.
 */
export type ScopeErrorKind = 'busy' | 'occupied' | 'blocked';

/** The account on which an idea would be placed now. Amounts are in US dollars; an unknown one is absent, never 0. */
export interface TradeIdeaScope {
  state: MarketState;
  /** An equal key and the same `state` are the same scope. */
  key: string;
  label: string;
  /** Absent for the replay. */
  provider?: SizingAccount['provider'];
  propFirm?: boolean;
  simulationOnly?: boolean;
  equity?: number;
  /** The loss that the account may still take. */
  cushion?: number;
  /** The initial margin must be previewed at the broker. */
  needsMargin?: boolean;
  /** French text: why the cushion can't be read. */
  marginMessage?: string;
  contracts?: number;
  /** French text; empty or absent when nothing blocks. */
  error?: string;
  errorKind?: ScopeErrorKind;
  /** Made up by the automation: no order leaves on such a scope. */
  simulated?: boolean;
  drawdownConditional?: boolean;
}

/** Where an automatic order of the strategy would go. */
export interface StrategyScope {
  state: MarketState;
  /** Absent in a replay. */
  accountId?: AccountKey;
  instrumentId?: number | string;
  /** The replay's clock, else the market's. */
  now: number;
  label: string;
  permitted: boolean;
  /** French text: why it isn't permitted, where the venue can tell. */
  obstacle?: string;
  /** Signed contracts, read when asked. An unknown position is absent: send nothing then. */
  position(): number | undefined;
}

/** What the chart's account holds in the shown contract; empty when that is unknown. */
export interface HeldPosition {
  /** Negative for a short. */
  quantity?: number;
  average?: number;
  /** The farthest stop, when stops cover the whole position. */
  stop?: number;
}

/** An entry that leaves with its target and its stop. */
export interface BracketOrder extends Pick<TradeIdea, 'side' | 'entry' | 'stop' | 'target'> {
  type: 'limit' | 'market';
  quantity: number;
}

/** A market order of the strategy: an entry on a flat contract, or the close of the whole position. */
export interface StrategyOrder {
  side: Side;
  quantity: number;
  close: boolean;
}

/** The largest quantity whose initial margin fits, or in French why there is none. */
export interface MarginAnswer {
  maximum?: number;
  error?: string;
}

/**
 * The accounts as ideas, automation and strategy see them. What reads is made anew from memory at each call. What sends
 * never rejects, and has shown its result through the order desk already.
 */
export interface IdeaAccounts {
  tradeIdeaOrderScope(): TradeIdeaScope | undefined;
  readPositionSizingAccounts(): SizingAccount[];
  biasAutomationPosition(): HeldPosition;
  strategyScope(): StrategyScope | undefined;
  /** The broker's route alone: whether the idea may still be entered is the caller's `still`. The embedded page reviews it within `click`. */
  sendBracket(scope: TradeIdeaScope, order: BracketOrder, still: Still, click?: Event): Promise<ActionResult>;
  /** A replay answers at once, unless the trader is asked about the bias. `time` is that of the signal. */
  sendStrategyOrder(
    scope: StrategyScope,
    order: StrategyOrder,
    time: number,
    still: Still,
  ): ActionResult | Promise<ActionResult>;
  /** Tries quantities from `quantity` down. */
  margin(
    scope: TradeIdeaScope,
    idea: Pick<TradeIdea, 'side' | 'entry'>,
    quantity: number,
    still: Still,
  ): Promise<MarginAnswer>;
  /** Hears when the chart's account, its state or the replay's orders change. */
  onChange(listener: () => void): void;
}
