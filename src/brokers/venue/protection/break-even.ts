/*
 * Plans a stop at the position's average price, shifted by some ticks, and sends it while the
 * price and the stop are still those of the plan shown. Planning runs the context through a series
 * of checks, and a failed one comes back as an error text, not an exception. The plan carries the
 * open stop to move, or none when a stop has to be placed. Sending plans again from the desk's
 * present context, since the earlier plan may be stale.
 */
import { breakEvenStop } from '../../../market-time/levels/price-levels';
import { type ActionResult, unsent } from '../../../trading/action-result';
import { exitSideOf } from '../../../trading/dangers/contract-holding';
import { canMoveIbkrOrder } from '../order-rules';
import type { RelayDesk } from '../relay-desk';
import { tickOf } from '../scope';
import type { Active, BrokerChartContext, Planned, ProtectionContext, VenueOrder } from '../types';
import { ibkrProtectionContext, ibkrProtectionFields } from './fields';
import { sendIbkrProtection } from './send';

/** The position's stop at its entry price. */
export interface BreakEvenPlan extends ProtectionContext {
  mode: 'break-even';
  price: number;
  /** The stop that is moved there; absent when one is placed. */
  stop?: VenueOrder;
}

/**
 * Gives the reason why the stop can't be set, or undefined. The order matters: `stop` is known to
 * exist once the second check has passed, and the broad canMoveIbkrOrder test comes last so that
 * the more precise reasons are given first.
 */
function stopObstacle(context: BrokerChartContext, quantity: number, stops: VenueOrder[]) {
  const [stop, another] = stops;
  if (another) return 'Plusieurs stops sont ouverts pour cette position.';
  if (!stop)
    return ibkrProtectionFields(context).includes('stop')
      ? undefined
      : 'Les ordres ouverts empêchent d’ajouter un stop lié. Vérifie les protections dans TWS.';
  if (!stop.owned) return 'Le stop a été placé hors du relais. Modifie-le dans TWS.';
  if (stop.quantity !== Math.abs(quantity)) return 'La quantité du stop diffère de celle de la position.';
  if (stop.type === 'TRAIL') return 'Le B/E ne peut pas modifier un stop suiveur.';
  if (!canMoveIbkrOrder(context, stop))
    return 'Le stop est en cours de traitement ou ne peut pas être modifié.';
  return undefined;
}

/** Plans the stop at break-even, `offset` ticks in the position's favour. */
export function ibkrBreakEvenPlan(
  context: BrokerChartContext | undefined,
  offset: number,
): Planned<BreakEvenPlan> {
  if (context?.equity) return { error: 'Le B/E du carnet est disponible pour les contrats à terme.' };
  if (context?.micro) return { error: 'Règle le break-even de ce microcontrat dans TWS.' };
  if (!context?.scope) return { error: 'Sélectionne un compte et une échéance synchronisés avec le relais.' };
  if (!context.canSend)
    return { error: 'Attends la synchronisation du compte et des ordres avec le relais.' };
  if (!context.position?.quantity)
    return { error: 'Aucune position ouverte pour ce compte et cette échéance.' };
  const position = ibkrProtectionContext(context);
  if (!position) return { error: 'Une cotation récente du même contrat est nécessaire.' };

  const { quantity, average, reference } = position;
  // Leaves the STP, STP LMT and TRAIL orders on the side that closes the position.
  const stops = context.orders.filter(
    ({ side, type }) => side === exitSideOf(quantity) && type !== 'LMT' && type !== 'MKT',
  );
  const obstacle = stopObstacle(context, quantity, stops);
  if (obstacle) return { error: obstacle };
  const tickSize = tickOf(position.scope);
  const { price, error } = breakEvenStop({ average, quantity, lastPrice: reference, tickSize }, offset);
  if (error !== undefined) return { error };
  const [stop] = stops;
  // One test serves both directions. Long 2 with a stop at 101 and a level of 100 gives 1 × 1, and
  // short 2 with a stop at 99 gives -1 × -1: in both cases the move would loosen the stop. Equal
  // prices are refused too. displayPrice is a finite number here, because canMoveIbkrOrder
  // required it.
  if (stop && Math.sign(quantity) * (stop.displayPrice! - price) >= 0)
    return { error: 'Le stop protège déjà le niveau B/E.' };
  return { mode: 'break-even', ...position, price, stop };
}

/** Sends a break-even stop for as long as the plan is the one that the trader saw. */
export async function sendBreakEven(
  desk: RelayDesk,
  seen: BreakEvenPlan,
  wanted: Active,
): Promise<ActionResult> {
  // Gives undefined while a fresh plan matches the one seen. The stop's id and price are compared
  // as well as the level, so a stop replaced or moved meanwhile is noticed even when the level is
  // the same.
  function change(): string | undefined {
    const plan = ibkrBreakEvenPlan(desk.context(), desk.breakEvenTicks());
    if (plan.error !== undefined) return plan.error;
    const isSame =
      plan.price === seen.price &&
      plan.stop?.id === seen.stop?.id &&
      plan.stop?.displayPrice === seen.stop?.displayPrice;
    return isSame
      ? undefined
      : 'Le stop ou le niveau B/E a changé. Vérifie la position puis clique de nouveau sur B/E.';
  }
  const changed = change();
  if (changed) return unsent(changed);
  // The callback lets the sender ask again, at its own moment, whether the plan still holds.
  return sendIbkrProtection(desk, seen, { stop: seen.price, breakEven: true }, () => wanted() && !change());
}
