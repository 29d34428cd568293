import { fromZirivezSide } from '../../sides';
import { zirivezOrderPrice } from '../../zirivez/orders/wire';
import { remainingSize, signedSize } from '../../zirivez/records';
import { type LadderRoute, routeRank } from '../types';
import { createZirivezTicket, type TicketHost, viewKey, type ZirivezLadder } from './zirivez-ticket';

/** The ladder's way to the chart's VevozudU account, and the order that its ticket would place. */
export function createZirivezRoute(desk: ZirivezLadder, host: TicketHost) {
  const ticket = createZirivezTicket(desk, host);
  const route: LadderRoute = {
    rank: routeRank.zirivez,
    context(market) {
      const { contract } = market;
      const isIbkrOnly =
        market.feedProvider === 'ibkr' && (contract?.secType === 'STK' || contract?.microRoot);
      const view = market.replayTime !== undefined || isIbkrOnly ? undefined : desk.get();
      if (!view) return undefined;
      const { position, orders = [], canSend } = view;
      const isKnown = position && !view.stale && position.contractId === view.contract.id;
      return {
        key: viewKey(view),
        canPlace: canSend,
        orders: orders.map(order => ({
          id: order.id,
          side: fromZirivezSide(order.side),
          price: zirivezOrderPrice(order),
          quantity: Math.max(0, remainingSize(order)),
          canCancel: canSend,
        })),
        position: isKnown ? { average: position.averagePrice, quantity: signedSize(position) } : undefined,
        place: ticket.place,
        cancel: ({ id }, event) =>
          desk.manage(
            'cancel',
            orders.find(order => order.id === id),
            undefined,
            event,
          ),
      };
    },
    drawTicket: active => ticket.draw(active ? desk.get() : undefined),
  };
  return { route, preview: ticket.preview };
}
