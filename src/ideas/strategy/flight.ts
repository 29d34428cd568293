import type { ActionResult } from '../../trading/action-result';
import type { Side } from '../../trading/sides';
import type { StrategyOrder, StrategyScope } from '../accounts/types';

/** The trader's consent, for one market, account and instrument. */
export interface Arming {
  scope: StrategyScope;
  /** The position last known there. */
  held?: number;
  /** When one was last seen open. */
  heldAt?: number;
  /** Since when nothing may be sent: the feed is being opened again. */
  interruptedAt?: number;
}

/** The last order, until the account shows it. */
export interface Flight {
  arming: Arming;
  scope: StrategyScope;
  order: StrategyOrder;
  /** The time of its signal. */
  time: number;
  /** The position that it was decided on. */
  before: number;
  /** The scope's clock at the first try. */
  startedAt: number;
  applies(scope: StrategyScope): boolean;
  /** When the broker had taken it; absent while its answer is awaited. */
  acceptedAt?: number;
  /** The last try of a close, which left nothing at the broker: it will be repeated. */
  failed?: { result: ActionResult; at: number };
  /** The trader knows that the close is late. */
  isTold?: boolean;
  /** A signal came meanwhile that would have closed what it opens. */
  missedClose?: boolean;
}

/** A signal for which the account looked flat. Its lists may not have shown a position yet. */
export interface FlatSignal {
  side: Side;
  at: number;
}

/** Two readings are of the same market, account and instrument. */
export const isSameScope = (one: StrategyScope, two: StrategyScope | undefined): two is StrategyScope =>
  one.state === two?.state && one.accountId === two.accountId && one.instrumentId === two.instrumentId;

/** Whether less than `span` ms lie between two times. A clock that was put back doesn't make it longer. */
export const isWithin = (span: number, since: number, now: number): boolean => Math.abs(now - since) < span;

/** No close stands at the broker after this answer, so it may be sent again: at most cancels ahead of it have left. */
export const leftNoClose = ({ outcome, completed, disarm }: ActionResult): boolean =>
  outcome === 'unknown' ? disarm === false : outcome !== 'accepted' && !completed;
