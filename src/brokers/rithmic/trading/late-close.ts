import { steadyNow } from '../../../shell/steady-clock';
import type { SentOrders } from '../../../trading/sent-orders';
import type { Dangers } from '../../lane/dangers';
import { rithmicExpiry } from '../rows';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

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
    const side = Math.sign(held());
    if (action === 'reverse' || (action === 'order' && !protect))
      return sent.follow(key, mutate(key, action, body, left));
    if (side && (action === 'flat' || action === 'flat-protected')) {
      const begun = steadyNow();
      const danger = {
        account: key,
        name: `turned ${contract}`,
        text: `${state.account(key)?.label} · ${symbol} · La fermeture a ouvert une position dans l’autre sens. Vérifie-la.`,
        stands: () => held() * side < 0 && !sent.isSince(key, begun),
        looms: () => true,
        whileBusy: true,
        isNews: true,
      };
      watch(danger, 0);
    }
    return mutate(key, action, body, left);
  };
}
