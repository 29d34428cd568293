import { directionOf, type Side } from '../../sides';
import { riskLimitsEnabled } from '../limits/limits';
import { rulePrice } from '../rule-price';
import type { OrderRiskQuery, RiskConfig, RiskOrder } from '../types';

/** Whether an order does nothing but make a position smaller. */
export const reducingOrder = (position: number, side: Side, quantity: number): boolean =>
  position * directionOf(side) < 0 && quantity <= Math.abs(position);

/** The orders that can open or add to a position: all but those that the positions cover. */
export function classifyRiskOrders<Order extends RiskOrder>(
  positions: ReadonlyMap<string, number>,
  orders: readonly Order[],
): Order[] {
  const left = { limit: new Map(positions), stop: new Map(positions) };
  return orders.filter(({ contractId, side, quantity, kind }) => {
    const covers = kind ? [left[kind]] : [left.limit, left.stop];
    if (!covers.every(cover => reducingOrder(cover.get(contractId) ?? 0, side, quantity))) return true;
    for (const cover of covers) cover.set(contractId, cover.get(contractId)! + directionOf(side) * quantity);
    return false;
  });
}

/** What the working orders of a contract and side still have to fill. */
export const workingQuantity = (orders: readonly RiskOrder[], contractId: string, side: Side): number =>
  orders.reduce(
    (sum, order) => (order.contractId === contractId && order.side === side ? sum + order.quantity : sum),
    0,
  );

/** The order's contracts with those of the orders that work beside it. */
const withWorking = ({ orders = [], contractId, side, quantity }: OrderExposure): number =>
  quantity + workingQuantity(orders, contractId, side);

const onlyReduces = (order: OrderExposure): boolean =>
  reducingOrder(order.positions.get(order.contractId) ?? 0, order.side, withWorking(order));

/** The most contracts that the account could come to hold beside the order's own contract. */
function otherExposure({ positions, orders = [], contractId }: OrderExposure): number {
  const others = new Set([...positions.keys(), ...orders.map(order => order.contractId)]);
  others.delete(contractId);
  let exposure = 0;
  for (const id of others) {
    const position = positions.get(id) ?? 0;
    const highest = position + workingQuantity(orders, id, 'buy');
    const lowest = position - workingQuantity(orders, id, 'sell');
    exposure += Math.max(Math.abs(highest), Math.abs(lowest));
  }
  return exposure;
}

function tradeCountError(
  { dailyTrades, weeklyTrades }: RiskConfig,
  query: OrderRiskQuery,
): string | undefined {
  const { positions, orders = [], entries, now, parts = 1 } = query;
  if (!(dailyTrades > 0 || weeklyTrades > 0)) return undefined;
  if (!entries) return 'Historique des entrées indisponible. Actualisation requise.';
  const reserved = classifyRiskOrders(positions, orders).filter(({ id }) => !entries.has(id)).length;
  const tradesSince = (start: number) =>
    [...entries.values()].filter(time => time >= start && time <= now).length + reserved + parts;
  if (dailyTrades > 0 && tradesSince(query.session) > dailyTrades)
    return `Maximum quotidien de ${dailyTrades} trade(s) atteint.`;
  if (weeklyTrades > 0 && tradesSince(query.week) > weeklyTrades)
    return `Maximum hebdomadaire de ${weeklyTrades} trade(s) atteint.`;
  return undefined;
}

/** An order beside what its account holds and has working. */
export type OrderExposure = Pick<OrderRiskQuery, 'positions' | 'orders' | 'contractId' | 'side' | 'quantity'>;

/** Why the cap on contracts refuses an order; one that only reduces a position never meets it. */
export function contractCapError(
  { contracts }: Pick<RiskConfig, 'contracts'>,
  order: OrderExposure,
): string | undefined {
  if (!(contracts > 0) || onlyReduces(order)) return undefined;
  const { positions, contractId, side } = order;
  const exposure =
    Math.abs((positions.get(contractId) ?? 0) + directionOf(side) * withWorking(order)) +
    otherExposure(order);
  return exposure > contracts
    ? `Maximum de ${contracts} contrat(s) simultanés dépassé. Avec cet ordre, l’exposition calculée passerait à ${exposure} contrats. Le calcul tient compte des positions ouvertes et des ordres en attente.`
    : undefined;
}

/** Why the caps on contracts and trades refuse an order. */
export function orderRiskError(config: RiskConfig, query: OrderRiskQuery): string | undefined {
  if (!riskLimitsEnabled(config) || onlyReduces(query)) return undefined;
  return contractCapError(config, query) ?? tradeCountError(config, query);
}

/** Whether the trader forbade himself to add to a losing position. */
export const blocksLosingPositionAdds = (config: RiskConfig): boolean =>
  (config.blockLosingAdds ?? config.blockLosingLong) === true;

/** Why an order may not add to a position: it is losing, or nobody knows. */
export function losingPositionAddBlock(
  quantity: number,
  side: Side,
  entryPrice: number | undefined,
  price: number | undefined,
): string | undefined {
  const direction = directionOf(side);
  if (!(quantity * direction > 0)) return undefined;
  const head = side === 'buy' ? 'Achat bloqué · Long' : 'Vente bloquée · Short';
  if (!Number.isFinite(entryPrice) || !Number.isFinite(price))
    return `${head}. Le prix moyen d’entrée ou la cotation récente est indisponible.`;
  if ((price! - entryPrice!) * direction >= -1e-8) return undefined;
  const comparison = side === 'buy' ? 'sous' : 'au-dessus de';
  return `${head} perdant. Le prix ${rulePrice(price)} est ${comparison} ${rulePrice(entryPrice)}, le prix moyen d’entrée.`;
}
