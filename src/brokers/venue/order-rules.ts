import { remainingOf } from '../../trading/dangers/contract-holding';
import type { RiskOrder } from '../../trading/risk/types';
import { fromRelaySide } from '../../trading/sides';
import type { BrokerChartContext, VenueOrder } from './types';

/** A working order as the rules on quantities see it. */
export const riskOrder = (order: VenueOrder): RiskOrder => ({
  id: order.id,
  contractId: String(order.conId),
  side: fromRelaySide(order.side),
  quantity: remainingOf(order),
  kind: order.type === 'MKT' ? undefined : order.type === 'LMT' ? 'limit' : 'stop',
});

const protectionLabels: Record<string, string> = {
  LMT: 'TP',
  STP: 'SL Market',
  'STP LMT': 'SL limite',
  TRAIL: 'SL suiveur',
};

/** What kind of protection an order is. */
export const ibkrProtectionType = ({ type }: Pick<VenueOrder, 'type'>): string =>
  protectionLabels[type] ?? 'SL';

/** The types of orders, as the trader reads them. */
export const orderTypes: Record<VenueOrder['type'], string> = {
  MKT: 'Market',
  LMT: 'Limit',
  STP: 'Stop',
  'STP LMT': 'Stop Limit',
  TRAIL: 'Trailing Stop',
};

/** "Achat" or "Vente". */
export const sideWord = ({ side }: Pick<VenueOrder, 'side'>): string => (side === 'BUY' ? 'Achat' : 'Vente');

/** A limit or a stop, whose price the trader sets. */
export const hasFixedPrice = ({ type }: VenueOrder): boolean =>
  type === 'LMT' || type === 'STP' || type === 'STP LMT';

/** An entry that carries its protections. */
export const isBracketParent = (order: VenueOrder): boolean =>
  Boolean(order.owned && (order.protectedLimit || order.entryBracket));

/** The entry that a protection came with. */
export const parentIdOf = (order: VenueOrder): number | undefined =>
  order.entryBracketParentId ?? order.protectedLimitParentId;

/** A protection that waits for its entry. */
export const isAttached = (order: VenueOrder, orders: readonly VenueOrder[]): boolean =>
  orders.some(parent => parent.id === parentIdOf(order) && isBracketParent(parent));

const isAtWork = ({ status }: VenueOrder) => status === 'Submitted' || status === 'PreSubmitted';

/** Why an IBKR protection may not protect. */
export function ibkrProtectionNotice(order: VenueOrder): string | undefined {
  if (!order.protection) return undefined;
  if (order.orderError || order.orderWarning) return 'Protection à vérifier dans TWS';
  if (order.status === 'PendingCancel') return 'Annulation en cours';
  if (order.whyHeld?.trim()) return 'Ordre retenu dans TWS';
  if (order.status.startsWith('Transmission incertaine')) return 'Transmission incertaine · TWS';
  if (!isAtWork(order)) return 'En attente de TWS';
  if (order.type === 'STP' && order.outsideRth === false) return 'Stop Market · hors RTH désactivé';
  if (order.outsideRthRequested && order.outsideRth !== true) return 'Hors RTH à confirmer dans TWS';
  return undefined;
}

/** The order can be given another price. */
export function canMoveIbkrOrder(context: BrokerChartContext, order: VenueOrder): boolean {
  return Boolean(
    context.canSend &&
      context.canMove &&
      order.owned &&
      order.modifiable &&
      !isBracketParent(order) &&
      order.conId === context.scope?.contract.conId &&
      isAtWork(order) &&
      !order.orderError &&
      !order.filled &&
      !order.pendingAmend &&
      remainingOf(order) === order.quantity &&
      Number.isFinite(order.displayPrice),
  );
}

/** The order can be cancelled from its line; `linked` says that it belongs to a grouped entry. */
export function canCancelIbkrChartOrder(
  context: BrokerChartContext,
  order: VenueOrder,
  linked = false,
): boolean {
  if (!order.owned || order.status === 'PendingCancel' || order.pendingAmend) return false;
  if (linked && !order.protection) return true;
  return context.canCancel && order.account === context.id && order.conId === context.scope?.contract.conId;
}

/** The order as the context holds it now, provided that it is what the trader saw. */
export function findUnchanged(context: BrokerChartContext | undefined, seen: VenueOrder) {
  const fields = ['account', 'type', 'side', 'quantity', 'displayPrice', 'protection', 'ocaGroup'] as const;
  return context?.orders.find(
    order => order.id === seen.id && fields.every(field => order[field] === seen[field]),
  );
}

/** The context still holds a position of this size and average. */
export const holds = (context: BrokerChartContext | undefined, quantity: number, average: number): boolean =>
  context?.position?.quantity === quantity && context.position.entryPrice === average;

/** What the line of an order is known by. */
export const lineIdOf = ({ account, conId, id }: VenueOrder): string => `relay:${account}:${conId}:${id}`;
