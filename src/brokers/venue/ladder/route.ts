import { remainingOf } from '../../../trading/dangers/contract-holding';
import { type LadderRoute, routeRank } from '../../../trading/dom/types';
import { fromRelaySide } from '../../../trading/sides';
import { isAttached } from '../order-rules';
import type { RelayDesk } from '../relay-desk';
import { scopeKey } from '../scope';
import type { BrokerChartContext } from '../types';
import type { LadderServices } from './place';
import { canCancel, canPlace, createRelayTicket } from './ticket';

function unavailable({ provider, id, orderUnavailable, access }: BrokerChartContext): string | undefined {
  if (orderUnavailable) return orderUnavailable;
  if (provider === 'Rithmic') return access || 'Synchronisation Rithmic…';
  return id
    ? 'Attends la vérification du compte et de l’instrument dans TWS.'
    : 'Sélectionne un compte IBKR pour placer un ordre.';
}

/** The ladder's way to the chart's account at a relay. */
export function createRelayRoute(desk: RelayDesk, services: LadderServices): LadderRoute {
  const ticket = createRelayTicket(desk, services);
  return {
    rank: routeRank.relay,
    context(market) {
      const context = market === services.market() ? desk.context() : undefined;
      if (!context) return undefined;
      const { scope, position, orders } = context;
      return {
        key: scope ? scopeKey(scope) : `${context.provider} ${context.id}`,
        canPlace: canPlace(desk, context),
        unavailable: context.equity || context.canSend ? undefined : unavailable(context),
        sellMark: market.contract?.secType === 'STK' || market.contract?.microRoot ? '−' : undefined,
        orders: orders
          .filter(order => !isAttached(order, orders))
          .map(order => ({
            id: order.id,
            side: fromRelaySide(order.side),
            price: order.displayPrice,
            quantity: remainingOf(order),
            canCancel: canCancel(desk, context, order),
            external: !order.owned,
          })),
        position: position && { average: position.entryPrice, quantity: position.quantity },
        place: (side, type, price) => ticket.place({ side, type, price }),
        cancel: ({ id }) => ticket.cancel(id),
      };
    },
    drawTicket: (active, last) => ticket.draw(active ? desk.context() : undefined, last),
  };
}
