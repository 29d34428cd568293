import { dollarsPerPoint, roundToTick } from '../../../market-time/levels/price-grid';
import { exitSideOf } from '../../../trading/dangers/contract-holding';
import { allocateBracket, bracketQuantities } from '../../../trading/risk/orders/bracket-allocation';
import type { BracketLevel } from '../../../trading/targets/types';
import { canMoveIbkrOrder, hasFixedPrice } from '../order-rules';
import { tickOf } from '../scope';
import type { BrokerChartContext, Planned, PricedBracket, ProtectionContext, VenueOrder } from '../types';
import {
  type Field,
  fieldDirection,
  fieldOfOrder,
  fieldOfTag,
  fields,
  fieldTag,
  ibkrProtectionContext,
  ibkrProtectionFields,
  microText,
  stockText,
} from './fields';

/** Up to three TP and three SL of an IBKR position, set as distances from its average. */
export interface BracketPlan extends ProtectionContext {
  mode: 'brackets';
  /** The working protections by tag; level 1 is the nearest to the market. */
  existing: Map<string, { price: number; orders: VenueOrder[] }>;
  /** The one level that may join them. */
  addable?: string;
}

/** A level with the price that its distance gives. */
export interface PricedLevel {
  tag: string;
  field: Field;
  price: number;
  quantity: number;
  orders: VenueOrder[];
}

/** Reads the levels of a position off its orders. */
export function ibkrPositionBracketPlan(
  context: BrokerChartContext | undefined,
  grouped: boolean,
): Planned<BracketPlan> {
  if (context?.equity) return { error: stockText };
  if (context?.micro) return { error: microText };
  const position = ibkrProtectionContext(context);
  if (!context || !position || !Number.isSafeInteger(position.quantity) || !(position.average > 0))
    return { error: 'Attends une position et une cotation IBKR confirmées pour régler TP/SL.' };
  if (grouped) return { error: 'Sélectionne un compte IBKR individuel pour régler TP/SL.' };
  const isLevel = (order: VenueOrder) =>
    order.protection &&
    order.side === exitSideOf(position.quantity) &&
    hasFixedPrice(order) &&
    canMoveIbkrOrder(context, order);
  if (!context.orders.every(isLevel))
    return {
      error:
        'Les ordres actifs de cette échéance empêchent de régler TP/SL. Vérifie les protections dans TWS.',
    };

  const existing: BracketPlan['existing'] = new Map();
  for (const field of fields) {
    const own = context.orders.filter(order => fieldOfOrder(order) === field);
    const prices = [...new Set(own.map(order => order.displayPrice!))];
    if (prices.length > 3)
      return {
        error:
          'Cette échéance a plus de trois niveaux par côté. Modifie ses ordres dans le graphique ou TWS.',
      };
    prices.sort((a, b) => (a - b) * fieldDirection(field, position.quantity));
    for (const [index, price] of prices.entries())
      existing.set(`${fieldTag(field)}${index + 1}`, {
        price,
        orders: own.filter(order => order.displayPrice === price),
      });
  }
  const [missing] = existing.size ? ibkrProtectionFields(context) : [];
  return { mode: 'brackets', ...position, existing, addable: missing && `${fieldTag(missing)}1` };
}

/** The row of this level can't be set: other protections work, and it is neither one of them nor their complement. */
export const isLocked = ({ existing, addable }: BracketPlan, tag: string): boolean =>
  existing.size > 0 && !existing.has(tag) && tag !== addable;

/** The price at a distance from the average; dollars are those of the whole position. */
export function levelPrice(
  { scope, quantity, average }: ProtectionContext,
  { tag, value, unit }: BracketLevel,
) {
  const tick = tickOf(scope);
  const perDollar = 1 / ((dollarsPerPoint(scope.state.contract) ?? Number.NaN) * Math.abs(quantity));
  const points = value * (unit === 'ticks' ? tick : unit === 'usd' ? perDollar : 1);
  return roundToTick(average + points * fieldDirection(fieldOfTag(tag), quantity), tick);
}

/** The distances of the working levels, in ticks where they are whole. */
export function existingDistances({ existing, scope, quantity, average }: BracketPlan): BracketLevel[] {
  return [...existing].map(([tag, { price }]) => {
    const points = Number(((price - average) * fieldDirection(fieldOfTag(tag), quantity)).toFixed(10));
    const ticks = Number((points / tickOf(scope)).toFixed(10));
    return Number.isInteger(ticks)
      ? { tag, value: ticks, unit: 'ticks' }
      : { tag, value: points, unit: 'points' };
  });
}

/** The prices of the typed levels; for a position without protections also the groups that pair them. */
export function ibkrPositionBracketPrices(
  plan: BracketPlan,
  typed: readonly BracketLevel[],
): Planned<{ levels: PricedLevel[]; groups: PricedBracket[] }> {
  const size = Math.abs(plan.quantity);
  const allocation = plan.existing.size ? [] : allocateBracket(size, typed);
  const shares = bracketQuantities(allocation);
  const levels: PricedLevel[] = [];
  for (const level of typed) {
    const { tag } = level;
    if (!plan.existing.size && !shares.has(tag)) continue;
    const price = levelPrice(plan, level);
    if (!(price > 0 && Number.isFinite(price))) return { error: `Vérifie le prix calculé pour ${tag}.` };
    const orders = plan.existing.get(tag)?.orders ?? [];
    const working = orders.reduce((sum, order) => sum + order.quantity, 0);
    levels.push({
      tag,
      field: fieldOfTag(tag),
      price,
      quantity: shares.get(tag) ?? (working || size),
      orders,
    });
  }
  const priceOf = (tag?: string) => levels.find(level => level.tag === tag)?.price ?? null;
  const groups = allocation.map(({ quantity, tp, sl }) => ({
    quantity,
    target: priceOf(tp),
    stop: priceOf(sl),
  }));
  return { levels, groups };
}
