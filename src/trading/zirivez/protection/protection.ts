import { breakEvenStop } from '../../../market-time/levels/price-levels';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { zirivezOrderPrice } from '../orders/wire';
import { exitSide, isExitOrder, remainingSize, signedSize } from '../records';
import type { BreakEvenPlan, BrokerView } from '../types';

/** What the rules of protection read of a view. */
export type ProtectedView = Partial<
  Pick<BrokerView, 'orders' | 'position' | 'canProtect' | 'canSend' | 'localTargets' | 'localTargetBlocked'>
>;

/** The take-profits ("TP1") or the stops (any other tag) of a position among the orders of its contract. */
export function protectiveOrders(
  orders: readonly ZirivezOrder[],
  position: ZirivezPosition,
  tag: string,
): ZirivezOrder[] {
  return orders.filter(
    order =>
      isExitOrder(order, position) &&
      (order.type === 1) === (tag === 'TP1') &&
      Number.isFinite(zirivezOrderPrice(order)) &&
      (order.type !== 3 || Number.isFinite(order.limitPrice)) &&
      Number.isSafeInteger(remainingSize(order)),
  );
}

/** The protective orders of a tag that the trader may move now. */
export function zirivezProtectionOrders(view: ProtectedView | undefined, tag: string): ZirivezOrder[] {
  return view?.position && view.canProtect ? protectiveOrders(view.orders ?? [], view.position, tag) : [];
}

/** Contracts that the stops of every kind, trailing ones too, would take off a position. */
export function stopCoverage(orders: readonly ZirivezOrder[], position: ZirivezPosition): number {
  return orders
    .filter(order => order.side === exitSide(position) && [3, 4, 5].includes(order.type))
    .reduce((sum, order) => sum + remainingSize(order), 0);
}

/** The level of this tag lies above the market. */
export const liesAbove = (position: ZirivezPosition, tag: string): boolean =>
  (position.type === 1) === (tag === 'TP1');

/** The level is strictly on its own side of the last price. */
export const onItsSide = (position: ZirivezPosition, tag: string, price: number, last: number): boolean =>
  liesAbove(position, tag) ? price > last : price < last;

/** The side of the last price where a level belongs, in words. */
export const sideWord = (position: ZirivezPosition, tag: string): string =>
  liesAbove(position, tag) ? 'au-dessus' : 'au-dessous';

/** This page holds the stop at break-even: it holds one already, or VevozudU has none. */
export const breakEvenIsLocal = (view: ProtectedView): boolean =>
  !!view.canSend && (view.localTargets?.SL1 !== undefined || !zirivezProtectionOrders(view, 'SL1').length);

/** Plans the move of a position's stop to its entry price, `offset` ticks in its favour. */
export function zirivezBreakEven(
  view: (ProtectedView & Pick<BrokerView, 'contract'>) | undefined,
  lastPrice: number | undefined,
  offset: number,
): BreakEvenPlan {
  const position = view?.position;
  if (!position || !view.canProtect)
    return { error: 'Sélectionne une position VevozudU ouverte sur un compte autorisé.' };
  const quantity = signedSize(position);
  const { tickSize } = view.contract;
  const { price, error } = breakEvenStop(
    { average: position.averagePrice, quantity, lastPrice: lastPrice ?? Number.NaN, tickSize },
    offset,
  );
  if (price === undefined) return { error };
  const worse = (stop: number) => quantity * (stop - price) < 0;

  if (breakEvenIsLocal(view)) {
    if (view.localTargetBlocked) return { error: view.localTargetBlocked };
    const armed = view.localTargets?.SL1;
    if (armed !== undefined && !worse(armed))
      return { error: 'Le stop local protège déjà ce niveau ou un meilleur prix.' };
    return { price, local: true };
  }
  const protective = zirivezProtectionOrders(view, 'SL1');
  if (!protective.length)
    return {
      error:
        'Aucun Stop Market ou Stop Limit actif à déplacer au B/E. Pour cette position déjà ouverte, ajoute un SL avec la barre P&L du graphique VevozudU.',
    };
  if (stopCoverage(view.orders ?? [], position) > position.size)
    return { error: 'La quantité des stops ouverts dépasse celle de la position.' };
  const stops = protective.filter(order => worse(order.stopPrice!)).sort((a, b) => a.id - b.id);
  if (!stops.length) return { error: 'Les stops actuels protègent déjà ce niveau ou un meilleur prix.' };
  return { price, stops, coverage: stopCoverage(protective, position) };
}
