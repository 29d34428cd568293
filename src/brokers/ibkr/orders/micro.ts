/*
 * Checks an order against the chart's context and gives the sentence to show when it can't be
 * taken, or undefined: first the account and contract, then prepared protections, then the trigger
 * of a stop.
 */
import { fromRelaySide } from '../../../trading/sides';
import { domStopMarketError } from '../../../trading/stop-trigger';
import type { BrokerChartContext, RelayScope } from '../../venue/types';
import { recentPrice } from '../account/metrics';
import { ibkrProtectedAddRoute } from '../protection/protected-add';
import type { OrderBody } from '../types';

/** Why the chart of a micro future doesn't take an order. `isPrepared` tells a TP/SL that waits for the next entry. */
export function microObjection(
  context: BrokerChartContext | undefined,
  body: OrderBody,
  isPrepared: (scope: RelayScope) => boolean,
): string | undefined {
  const scope = context?.scope;
  const isShown = scope?.id === body.account && scope.contract.conId === body.conId;
  // Without a context or scope, `isShown` is false and the check ends here, so `scope.contract` is
  // read only once the scope is known.
  if (!context || !isShown || context.orderUnavailable || scope.contract.symbol !== body.symbol)
    return 'Confirme le compte et l’échéance du microcontrat avec le relais IBKR.';
  // A prepared TP/SL counts only while there is no position.
  if ((!context.position && isPrepared(scope)) || ibkrProtectedAddRoute(context, body))
    return 'Utilise TWS pour transmettre cet ordre avec les protections préparées.';
  if (body.type !== 'STP') return undefined;
  const reference = recentPrice(context.snapshot, body.conId, scope.state, Date.now());
  return domStopMarketError(fromRelaySide(body.side), body.price, reference);
}
