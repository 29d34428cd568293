import type { StorageArea } from '../../../shell/host';
import { type BegunClose, createBegunCloses, graceLeft } from '../../lane/begun-closes';
import type { Dangers } from '../../lane/dangers';
import { steadyNow } from '../../lane/steady-clock';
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

/**
 * The relay cancels the stop before it closes. This has every close watched, in all windows, for a position that it
 * leaves bare.
 */
export function watchingCloses(
  mutate: Mutate,
  state: RithmicState,
  dangers: Pick<Dangers, 'watch'>,
  storage: StorageArea,
): Mutate {
  const begunCloses = createBegunCloses(storage, 'rithmicBegunCloses', watch);

  function watch(close: BegunClose): void {
    const { account, contract, about, side } = close;
    const begun = steadyNow();
    const held = () => holding(state.read(account), String(contract));
    const isOpen = () => begunCloses.stands(close) && (held().position?.quantity ?? 0) * side > 0;
    dangers.watch(
      {
        account,
        name: `bare ${contract}`,
        text: `${about} · Position sans stop : la fermeture n’a pas abouti. Ferme-la ou replace un stop.`,
        stands: () => isOpen() && !hasStop(held()),
        looms: isOpen,
        // Another window may not have seen the position yet.
        isComing: () => begunCloses.stands(close) && !state.since(account, begun).length,
        // An unanswered close may have taken the stop, too.
        whileBusy: true,
        ended: () => begunCloses.end(close),
      },
      graceLeft(close, grace),
    );
  }

  return async (key, action, body, left) => {
    const contract = rithmicExpiry(body.symbol);
    const before = holding(state.read(key), contract);
    if (contract && closes.includes(action) && before.position && hasStop(before)) {
      const about = `${state.account(key)?.label} · ${body.symbol}`;
      begunCloses.begin({ account: key, contract, about, side: Math.sign(before.position.quantity) });
    }
    return mutate(key, action, body, left);
  };
}
