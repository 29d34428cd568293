import type { StorageArea } from '../../../shell/host';
import { steadyNow } from '../../../shell/steady-clock';
import { createBegunCloses } from '../../../trading/dangers/begun-closes';
import { stoppedContracts } from '../../../trading/dangers/contract-holding';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import type { PricedOrder, SentOrders } from '../../../trading/sent-orders';
import { fromRelaySide } from '../../../trading/sides';
import { type CloseFollowers, watchBarePosition } from '../../lane/bare-position';
import { type RithmicAction, rithmicExpiry } from '../rows';
import type { ActionBody, Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** The actions that trade against a whole position. */
export const closes: readonly RithmicAction[] = ['flat', 'flat-protected', 'reverse'];

const notClosed =
  'Position sans stop, en tout ou en partie : la fermeture n’a pas abouti. Ferme-la ou replace un stop.';

/** The contracts that an order is to open or to turn a position with, below 0 for a sale; 0 for an exit. */
function entryOf(action: RithmicAction, { side, quantity = 0 }: ActionBody, held: number): number {
  if (action === 'reverse') return -2 * held;
  if (!side || reducingOrder(held, fromRelaySide(side), quantity)) return 0;
  return side === 'BUY' ? quantity : -quantity;
}

/**
 * Has every close watched for the position that it may leave. The relay cancels the stop first: in all windows, one that
 * stays without it is told. It may also trade some time after it has read the position, and open the other side when
 * something else has ended that: no order has asked for what it opens.
 */
export function watchingCloses(
  mutate: Mutate,
  state: Pick<RithmicState, 'account' | 'read'>,
  followers: Omit<CloseFollowers, 'begunCloses'> & { sentOrders: SentOrders },
  storage: StorageArea,
): Mutate {
  const { dangers, sentOrders: sent } = followers;
  const begunCloses = createBegunCloses(storage, 'rithmicBegunCloses', close =>
    watchBarePosition({ ...followers, begunCloses }, close, notClosed),
  );

  return async (key, action, body, left) => {
    const { symbol, protect } = body;
    const contract = rithmicExpiry(symbol);
    const now = () => holding(state.read(key), contract);
    const held = () => now().position?.quantity ?? 0;
    const about = `${state.account(key)?.label} · ${symbol}`;
    const stopped = stoppedContracts(now());
    if (contract && closes.includes(action) && stopped)
      begunCloses.begin({ account: key, contract, about, side: Math.sign(held()), stopped });

    if (action === 'reverse' || (action === 'order' && !protect)) {
      const quantity = entryOf(action, body, held());
      const isMarket = action === 'reverse' || body.type === 'MARKET';
      const enter = (priced?: PricedOrder) =>
        quantity && contract ? sent.enter(key, contract, quantity, priced) : () => {};
      const withdraw = isMarket ? enter() : () => {};
      const result = await sent.follow(key, mutate(key, action, body, left), quantity !== 0);
      if (result.outcome === 'refused') withdraw();
      if (!isMarket && result.orderId) enter({ id: result.orderId, created: Date.now() });
      return result;
    }
    if (!closes.includes(action)) return mutate(key, action, body, left);
    return mutate(key, action, body, () => {
      left?.();
      const begun = steadyNow();
      // What an order has changed since the last read isn't known: the close may have met another position.
      const side = sent.isSince(key, state.read(key)?.begun ?? 0) ? 0 : Math.sign(held());
      if (!side) return;
      const danger = {
        account: key,
        name: `turned ${contract}`,
        text: `${about} · La fermeture a ouvert une position dans l’autre sens. Vérifie-la.`,
        stands: () => held() * side < 0 && !sent.isSince(key, begun),
        looms: () => true,
        isNews: true,
      };
      dangers.watch(danger, 0);
    });
  };
}
