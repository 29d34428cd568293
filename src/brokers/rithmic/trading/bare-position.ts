import type { Dangers } from '../../lane/dangers';
import { type RithmicAction, rithmicExpiry } from '../rows';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** The actions that trade against a whole position. */
export const closes: readonly RithmicAction[] = ['flat', 'flat-protected', 'reverse'];

/** The relay cancels the stop before it closes. This has every close watched for a position that it leaves bare. */
export function watchingCloses(mutate: Mutate, state: RithmicState, dangers: Pick<Dangers, 'watch'>): Mutate {
  return async (key, action, body) => {
    if (!closes.includes(action)) return mutate(key, action, body);
    const held = () => {
      const { position, orders } = holding(state.read(key), rithmicExpiry(body.symbol));
      const quantity = position?.quantity ?? 0;
      const exit = quantity > 0 ? 'SELL' : 'BUY';
      const hasStop = orders.some(({ side, type }) => side === exit && type !== 'LMT' && type !== 'MKT');
      return { quantity, hasStop };
    };
    const before = held();
    const label = state.account(key)?.label;
    const result = await mutate(key, action, body);
    if (before.quantity && before.hasStop)
      dangers.watch({
        account: key,
        name: `bare ${rithmicExpiry(body.symbol)}`,
        text: `${label} · ${body.symbol} · Position sans stop : la fermeture n’a pas abouti. Ferme-la ou replace un stop.`,
        stands() {
          const { quantity, hasStop } = held();
          return quantity * before.quantity > 0 && !hasStop;
        },
        looms: () => held().quantity * before.quantity > 0,
      });
    return result;
  };
}
