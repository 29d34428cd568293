import { commentaryRiskRules } from '../../../journal/outlook/bias-filter';
import { number } from '../../../shell/formats';
import { checkOrder, confirmBias, type OrderVerdict, technicalSignal } from '../../risk/orders/check-order';
import { RiskOrderBlock } from '../../risk/orders/order-block';
import { blocksLosingPositionAdds, contractCapError } from '../../risk/orders/order-rules';
import { fromZirivezSide } from '../../sides';
import type { ZirivezOrder } from '../../types';
import type { Core } from '../account/state';
import { levelTouched } from '../account/view';
import { awaitsRead } from '../orders/sent-orders';
import { type EntryApproval, readFor, requireScope, scopeChangedMidway, type Turn } from '../orders/turn';
import { zirivezOrderLabel, zirivezOrderPrice } from '../orders/wire';
import { remainingSize, scopeLabel, signedSize } from '../records';
import { listLag } from '../times';
import type { OrderBody, Refusal, ZirivezEntryDraft, ZirivezInventory, ZirivezScope } from '../types';
import { entryRestriction, riskConfig } from './metrics';
import { preflight } from './preflight';
import { pendingOrders, riskInventory } from './recent-orders';

/** A new order, or with an id one that stands. */
type JudgedOrder = Pick<
  ZirivezOrder,
  'type' | 'side' | 'size' | 'limitPrice' | 'stopPrice' | 'trailPrice'
> & {
  id?: number;
};

/** The line that names an order in the review of a bias. */
function biasOrder(scope: ZirivezScope, order: JudgedOrder): string {
  const price = zirivezOrderPrice(order) ?? order.trailPrice;
  const amended = order.id === undefined ? '' : `Modifier #${order.id} · `;
  const priced = Number.isFinite(price) ? ` · ${number(price ?? undefined)}` : '';
  return `${scopeLabel(scope)} · ${amended}${zirivezOrderLabel(order)}${priced}`;
}

/** What the account's rules on the market say of an order; `total` is the whole entry that it is a slice of. */
export function judgeOrder(
  core: Core,
  scope: ZirivezScope,
  order: JudgedOrder,
  { orders, position }: ZirivezInventory,
  total = order.size,
): OrderVerdict {
  const others = orders.filter(({ side, id }) => side === order.side && id !== order.id);
  const checked = {
    side: fromZirivezSide(order.side),
    quantity: order.size,
    position: signedSize(position),
    averagePrice: position?.averagePrice,
    working: others.reduce((sum, other) => sum + remainingSize(other), 0),
    amendment: order.id !== undefined,
  };
  const line = biasOrder(scope, { ...order, size: total });
  return checkOrder(riskConfig(core), checked, core.services.orderMarket(), line);
}

/** Opens the dialog of a refusal by the account's rules. */
export function showBlock(core: Core, block: RiskOrderBlock): Refusal {
  core.services.showRiskBlock(block.biasReview ?? block.message);
  return { error: block.message, reviewed: true };
}

/** Fails while the account's limits refuse entries, or this page doesn't know what the contract holds. */
export function requireUnrestricted({ core, scope }: Turn): void {
  const restriction = entryRestriction(core);
  if (restriction) throw new RiskOrderBlock(restriction);
  if (awaitsRead(core, scope.contract.id))
    throw new Error(
      'Le résultat du dernier ordre est inconnu. Attends la prochaine lecture du compte VevozudU.',
    );
  // The exit of that level is repeated until the lists show it, and would take the new position with it.
  if (core.guards.get(scope.contract.id)?.plan?.hit) throw new Error(levelTouched);
}

function hasMarketRules(core: Core, side: number): boolean {
  const config = riskConfig(core);
  return (
    commentaryRiskRules(config).length > 0 ||
    blocksLosingPositionAdds(config) ||
    !!technicalSignal(config, fromZirivezSide(side), core.services.orderMarket())
  );
}

/**
 * The checks that every placement passes. `checked` is a read that has been through the caps already. Gives the read
 * that was judged, if any was needed.
 */
export async function entryGate(
  turn: Turn,
  body: OrderBody,
  approval: EntryApproval,
  checked?: ZirivezInventory,
): Promise<ZirivezInventory | undefined> {
  requireScope(turn, scopeChangedMidway);
  let read = checked ?? (await preflight(turn, body));
  requireUnrestricted(turn);
  requireScope(turn);
  if (!hasMarketRules(turn.core, body.side)) return read;
  if (!read || approval.transmitted) read = await readFor(turn);
  requireScope(turn);
  confirmBias(judgeOrder(turn.core, turn.scope, body, read, approval.size), approval);
  requireUnrestricted(turn);
  return read;
}

/** The view may still show a position that an exit has just taken off, and would count it against the cap. */
const isSettling = (core: Core): boolean =>
  Date.now() - (core.lane.closedAt ?? 0) < listLag || pendingOrders(core).length > 0;

/**
 * Refuses an entry that the cap on contracts would hold back, as far as the last view knows: the trader isn't asked to
 * confirm what can't leave. The check before sending reads for itself, whatever this one says.
 */
export function refuseOverCap(
  core: Core,
  { payload, payloads, reduces }: ZirivezEntryDraft,
): Refusal | undefined {
  const view = core.connection?.view;
  if (!view || reduces || isSettling(core)) return undefined;
  const refusal = contractCapError(riskConfig(core), {
    ...riskInventory(view),
    contractId: payload.contractId,
    side: fromZirivezSide(payload.side),
    quantity: payloads.reduce((sum, { size }) => sum + size, 0),
  });
  return refusal === undefined ? undefined : showBlock(core, new RiskOrderBlock(refusal));
}
