import type { Dangers } from '../../lane/dangers';
import { type RithmicAction, rithmicExpiry } from '../rows';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** The actions that trade against a whole position. */
export const closes: readonly RithmicAction[] = ['flat', 'flat-protected', 'reverse'];

/** A stop works for the position of one contract. */
export function hasStop({ position, orders }: ReturnType<typeof holding>): boolean {
  const exit = (position?.quantity ?? 0) > 0 ? 'SELL' : 'BUY';
  return orders.some(({ side, type }) => side === exit && type !== 'LMT' && type !== 'MKT');
}

/** A close that has just left needs this long to show in a read. */
const grace = 3500;

/** The relay cancels the stop before it closes. This has every close watched for a position that it leaves bare. */
export function watchingCloses(mutate: Mutate, state: RithmicState, dangers: Pick<Dangers, 'watch'>): Mutate {
  return async (key, action, body, left) => {
    if (!closes.includes(action)) return mutate(key, action, body, left);
    const held = () => {
      const now = holding(state.read(key), rithmicExpiry(body.symbol));
      return { quantity: now.position?.quantity ?? 0, hasStop: hasStop(now) };
    };
    const before = held();
    if (before.quantity && before.hasStop)
      dangers.watch(
        {
          account: key,
          name: `bare ${rithmicExpiry(body.symbol)}`,
          text: `${state.account(key)?.label} · ${body.symbol} · Position sans stop : la fermeture n’a pas abouti. Ferme-la ou replace un stop.`,
          stands() {
            const { quantity, hasStop } = held();
            return quantity * before.quantity > 0 && !hasStop;
          },
          looms: () => held().quantity * before.quantity > 0,
          // An unanswered close may have taken the stop, too.
          whileBusy: true,
        },
        grace,
      );
    return mutate(key, action, body, left);
  };
}
