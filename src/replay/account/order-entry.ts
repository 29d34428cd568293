import { roundToTick } from '../../market-time/levels/price-grid';
import { biasChanged } from '../../trading/risk/orders/order-block';
import { reducingOrder } from '../../trading/risk/orders/order-rules';
import type { Side } from '../../trading/sides';
import { placeReplayOrder, replayOrderLabel } from '../../trading/simulated/orders';
import type { ReplayOrderRequest } from '../../trading/simulated/types';
import type { BracketLevel } from '../../trading/targets/types';
import { checkReplayBias } from './bias-review';
import { type Entry, expiredTradeError, replayEntryError } from './entry-checks';
import { allLines, isReplayOrderType, replayFillMessage, waitingMessage } from './messages';
import { syncReplayEntryAfterFill } from './protection/brackets';
import { positionAt, replayOrderQuote } from './quote';
import { enforceAtQuote } from './risk-exits';
import type { AccountHost, TradedReplay } from './types';

/** An order as it was typed or chosen, not yet checked. */
export interface TypedOrder {
  side: Side;
  type: string;
  quantity: number;
  limit?: number;
  stop?: number;
}

/** What may go with an order. */
export interface Submission {
  /** A bracket of its own. */
  levels?: readonly BracketLevel[];
  /** The warning of the bias that the trader has accepted. */
  approved?: string;
  /** Asked again after a wait. */
  active?(): boolean;
  /** The order has joined the list, at once or after a review. */
  placed?(): void;
}

/** The answer to every order while no replay runs. */
export const noReplay = 'Charge un replay pour passer un ordre.';

/** Why a number isn't a size. */
export const quantityError = (quantity: number): string | undefined =>
  Number.isSafeInteger(quantity) && quantity >= 1 ? undefined : 'Indique un nombre entier de contrats.';

function onGrid(order: ReplayOrderRequest, tickSize: number): ReplayOrderRequest | string {
  const [stop, limit] = [order.stop, order.limit].map(price => roundToTick(price ?? Number.NaN, tickSize));
  if (order.type.startsWith('stop') && !Number.isFinite(stop)) return 'Indique un prix Stop valide.';
  if (order.type.endsWith('limit') && !Number.isFinite(limit)) return 'Indique un prix Limit valide.';
  return { ...order, stop, limit };
}

function riskError(host: AccountHost, state: TradedReplay, entry: Entry): string | undefined {
  const position = positionAt(state);
  const isExit = !entry.pending && reducingOrder(position.quantity, entry.side, entry.quantity);
  return (
    replayEntryError(host, state, entry) ?? (isExit ? undefined : expiredTradeError(host, state, position))
  );
}

/** Checks and places one simulated order, and says what became of it. */
export function submitReplayOrder(host: AccountHost, typed: TypedOrder, submission: Submission = {}): string {
  const { side, type, quantity } = typed;
  const { levels, approved, active, placed } = submission;
  const state = host.running();
  if (!state) return noReplay;
  if (active && !active()) return biasChanged;
  if (!isReplayOrderType(type)) return 'Choisis un type d’ordre.';
  const badSize = quantityError(quantity);
  if (badSize) return badSize;
  const entry: Entry = {
    side,
    quantity,
    pending: type === 'market' && state.replayHasData ? undefined : 'new',
  };
  const refusal = riskError(host, state, entry);
  if (refusal) return host.refuse(refusal);
  const request = onGrid({ ...typed, type }, state.contract.tickSize);
  if (typeof request === 'string') return request;
  const held = checkReplayBias(host, state, {
    ...entry,
    approved,
    detail: replayOrderLabel(request),
    resume: signature =>
      host.say(submitReplayOrder(host, typed, { ...submission, approved: signature }), ...allLines),
  });
  if (held) return held;

  const order = placeReplayOrder(state.orders, request, replayOrderQuote(state));
  order.bracketSettings = levels
    ? { ...state.bracketSettings, enabled: true, levels: [...levels] }
    : state.bracketSettings;
  syncReplayEntryAfterFill(host, state, order);
  const liquidation = enforceAtQuote(host, state);
  placed?.();
  host.refresh();
  return liquidation ?? (order.fill ? replayFillMessage(state, order) : waitingMessage(order));
}
