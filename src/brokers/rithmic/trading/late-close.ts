import { steadyNow } from '../../../shell/steady-clock';
import type { Dangers } from '../../../trading/dangers/dangers';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import type { PricedOrder, SentOrders } from '../../../trading/sent-orders';
import { fromRelaySide } from '../../../trading/sides';
import { type RithmicAction, rithmicExpiry } from '../rows';
import type { ActionBody, Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** The contracts that an order is to open or to turn a position with, below 0 for a sale; 0 for an exit. */
function entryOf(action: RithmicAction, { side, quantity = 0 }: ActionBody, held: number): number {
  if (action === 'reverse') return -2 * held;
  if (!side || reducingOrder(held, fromRelaySide(side), quantity)) return 0;
  return side === 'BUY' ? quantity : -quantity;
}

/**
 * The relay may trade some time after it has read the position. This has a close watched that finds it ended by something
 * else, and opens the other side: no order has asked for that position.
 */
export function watchingLateCloses(
  mutate: Mutate,
  state: Pick<RithmicState, 'account' | 'read'>,
  { watch }: Pick<Dangers, 'watch'>,
  sent: SentOrders,
): Mutate {
  return async (key, action, body, left) => {
    const { symbol, protect } = body;
    const contract = rithmicExpiry(symbol);
    const held = () => holding(state.read(key), contract).position?.quantity ?? 0;
    if (action === 'reverse' || (action === 'order' && !protect)) {
      const quantity = entryOf(action, body, held());
      const isMarket = action === 'reverse' || body.type === 'MARKET';
      const enter = (priced?: PricedOrder) =>
        quantity && contract ? sent.enter(key, contract, quantity, priced) : () => {};
      const withdraw = isMarket ? enter() : () => {};
      const result = await sent.follow(key, mutate(key, action, body, left));
      if (result.outcome === 'refused') withdraw();
      if (!isMarket && result.orderId) enter({ id: result.orderId, created: Date.now() });
      return result;
    }
    if (action !== 'flat' && action !== 'flat-protected') return mutate(key, action, body, left);
    return mutate(key, action, body, () => {
      left?.();
      const begun = steadyNow();
      // What an order has changed since the last read isn't known: the close may have met another position.
      const side = sent.isSince(key, state.read(key)?.begun ?? 0) ? 0 : Math.sign(held());
      if (!side) return;
      const danger = {
        account: key,
        name: `turned ${contract}`,
        text: `${state.account(key)?.label} · ${symbol} · La fermeture a ouvert une position dans l’autre sens. Vérifie-la.`,
        stands: () => held() * side < 0 && !sent.isSince(key, begun),
        looms: () => true,
        isNews: true,
      };
      watch(danger, 0);
    });
  };
}
