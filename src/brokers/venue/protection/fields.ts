import { roundToTick } from '../../../market-time/levels/price-grid';
import { orderExitEstimate } from '../../../trading/chart-orders/rows/exit-estimate';
import { exitSideOf } from '../../../trading/dangers/contract-holding';
import { canMoveIbkrOrder, hasFixedPrice } from '../order-rules';
import { ibkrProtectionPrice } from '../quotes';
import { tickOf } from '../scope';
import type { BrokerChartContext, Planned, ProtectionContext, VenueOrder } from '../types';

/** The two protections of a position. */
export const fields = ['target', 'stop'] as const;

/** A take-profit or a stop-loss. */
export type Field = (typeof fields)[number];

/** For each field that can be set: the order to move, or none to place one. */
export type ProtectionActions = Partial<Record<Field, { order?: VenueOrder }>>;

/** Prices for a position's one TP and one SL. */
export interface ManualPlan extends ProtectionContext {
  mode: 'manual';
  actions: ProtectionActions;
}

/** Why a stock gets no protection from here. */
export const stockText = 'Règle les protections de cette action dans TWS.';

/** Why a micro future gets none. */
export const microText = 'Règle les protections de ce microcontrat dans TWS.';

/** Why an account that can't send gets none. */
export const unsyncedText = 'Attends la synchronisation du compte et du contrat avec le relais.';

/** "TP" or "SL". */
export const fieldTag = (field: Field): string => (field === 'target' ? 'TP' : 'SL');

/** The field that a protective order fills. */
export const fieldOfOrder = ({ type }: VenueOrder): Field => (type === 'LMT' ? 'target' : 'stop');

/** The field of a level such as "TP2". */
export const fieldOfTag = (tag: string): Field => (tag.startsWith('TP') ? 'target' : 'stop');

/** 1 when the field lies above the price for this position, -1 when below. */
export const fieldDirection = (field: Field, quantity: number): number =>
  Math.sign(quantity) * (field === 'target' ? 1 : -1);

/** A price of the grid at which the protection would not be executed at once. */
export function validIbkrProtectionLevel(
  { scope, quantity, reference }: Omit<ProtectionContext, 'average'>,
  field: Field,
  price: number,
): boolean {
  const isOnGrid = Number.isFinite(price) && price > 0 && roundToTick(price, tickOf(scope)) === price;
  return isOnGrid && (price - reference) * fieldDirection(field, quantity) > 0;
}

/** What closing the whole position at a price would bring. */
export const ibkrProtectionEstimate = (position: ProtectionContext, price: number): string | undefined =>
  orderExitEstimate(price, position, position.scope.state.contract, Math.abs(position.quantity))?.text;

/** The context's position, when it can be protected now. */
export function ibkrProtectionContext(
  context: BrokerChartContext | undefined,
): ProtectionContext | undefined {
  if (!context?.scope || !context.canSend || context.equity || context.micro) return undefined;
  const { quantity, entryPrice = Number.NaN } = context.position ?? {};
  const reference = ibkrProtectionPrice(context);
  if (!quantity || reference === undefined) return undefined;
  return { scope: context.scope, quantity, average: entryPrice, reference };
}

const coversAll = (context: BrokerChartContext, order: VenueOrder) =>
  order.quantity === Math.abs(context.position!.quantity) && canMoveIbkrOrder(context, order);

/** The protections that may be newly placed. At IBKR a second one joins the first one's OCA group. */
export function ibkrProtectionFields(context: BrokerChartContext): readonly Field[] {
  const { position, orders, provider } = context;
  if (!position?.quantity) return [];
  if (!orders.length) return fields;
  const [only] = orders;
  const canBeJoined =
    provider === 'IBKR' &&
    orders.length === 1 &&
    only.protection &&
    only.ocaGroup &&
    only.side === exitSideOf(position.quantity) &&
    coversAll(context, only);
  return canBeJoined ? fields.filter(field => field !== fieldOfOrder(only)) : [];
}

const toPlace = (context: BrokerChartContext): ProtectionActions =>
  Object.fromEntries(ibkrProtectionFields(context).map(field => [field, {}]));

/** What can be placed or moved. */
export function ibkrChartProtectionActions(context: BrokerChartContext): ProtectionActions {
  const actions = toPlace(context);
  const quantity = context.position?.quantity;
  if (!quantity) return actions;
  const exits = context.orders.filter(
    order => order.protection && order.side === exitSideOf(quantity) && hasFixedPrice(order),
  );
  for (const field of fields) {
    const [order, another] = exits.filter(order => fieldOfOrder(order) === field);
    if (order && !another && coversAll(context, order)) actions[field] = { order };
  }
  return actions;
}

/** The plan of the dialog that asks for prices. */
export function ibkrManualProtectionPlan(
  context: BrokerChartContext | undefined,
  requested?: readonly Field[],
): Planned<ManualPlan> {
  if (context?.equity) return { error: stockText };
  if (!context?.scope || !context.canSend) return { error: unsyncedText };
  if (!context.position?.quantity)
    return { error: 'Aucune position ouverte à protéger sur ce compte et ce contrat.' };
  const position = ibkrProtectionContext(context);
  if (!position) return { error: 'Une cotation récente du contrat est nécessaire pour régler TP/SL.' };
  const isRithmic = context.provider === 'Rithmic';
  const available = isRithmic ? toPlace(context) : ibkrChartProtectionActions(context);
  const kept = (requested ?? (isRithmic ? (['stop'] as const) : fields)).filter(field => available[field]);
  const actions = Object.fromEntries(kept.map(field => [field, available[field]]));
  if (kept.length) return { mode: 'manual', ...position, actions };
  return {
    error: context.orders.some(order => !order.owned)
      ? 'Des ordres de ce contrat sont gérés hors du relais. Vérifie les protections dans TWS.'
      : 'Les ordres ouverts ou leur quantité empêchent de régler le TP/SL. Vérifie les protections.',
  };
}
