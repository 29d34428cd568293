import type { MarketState } from '../../feeds/types';
import type { TradeBiasPlan, TradeIdeaSnapshot } from '../../journal/review/types';
import type { TradeIdea } from '../../journal/trade/types';
import type { HeldPosition } from '../accounts/types';
import type { CalibratedTrade } from './rules/calibration';
import type { NewsShift } from './rules/news-shift';
import type { AutomationScope } from './rules/scope';
import type { CalibratedSizing } from './rules/sizing';

/** The market and the account at one time. */
export interface Moment extends AutomationScope {
  snapshot: TradeIdeaSnapshot;
  now: number;
  /** Empty in a simulation, which never closes or adds. */
  position: HeldPosition;
}

interface Offer {
  id: string;
  /** The market and the account that it was made for. */
  state: MarketState;
  scopeKey?: string;
}

interface HorizonOffer extends Offer {
  minutes: number;
  quantity: number;
  time: number;
  plan: TradeBiasPlan;
  position: HeldPosition;
}

/** A new position, or one more contract on a winning one. */
export interface EntryOffer extends HorizonOffer, CalibratedTrade {
  action: 'entry' | 'reinforce';
  sizing: CalibratedSizing;
  simulated: boolean;
  rsi: number;
  /** Pairs among which it was chosen. */
  gridSize: number;
}

/** The end of a position that the bias opposes. */
export interface CloseOffer extends HorizonOffer {
  action: 'close';
  /** The side of the bias, at the last price. */
  idea: Pick<TradeIdea, 'side' | 'entry'>;
  /** What the price structure says, in French. */
  exitMessage: string;
}

/** News to keep an eye on. */
export interface NewsOffer extends Offer {
  action: 'news-watch';
  news: NewsShift;
}

export type TradeOffer = EntryOffer | CloseOffer;
export type BiasTradeOffer = TradeOffer | NewsOffer;

/** What a scan found for one horizon: an offer, or in French why there is none. */
export interface HorizonRow {
  minutes: number;
  offer?: TradeOffer;
  diagnostic?: string;
  /** The archive is still counting. */
  pending?: boolean;
}
