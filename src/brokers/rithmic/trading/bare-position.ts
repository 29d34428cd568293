import type { StorageArea } from '../../../shell/host';
import { createBegunCloses } from '../../../trading/dangers/begun-closes';
import { stoppedContracts } from '../../../trading/dangers/contract-holding';
import { type CloseFollowers, watchBarePosition } from '../../lane/bare-position';
import { type RithmicAction, rithmicExpiry } from '../rows';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** The actions that trade against a whole position. */
export const closes: readonly RithmicAction[] = ['flat', 'flat-protected', 'reverse'];

const notClosed =
  'Position sans stop, en tout ou en partie : la fermeture n’a pas abouti. Ferme-la ou replace un stop.';

/**
 * The relay cancels the stop before it closes. This has every close watched, in all windows, for a position that it
 * leaves bare.
 */
export function watchingCloses(
  mutate: Mutate,
  state: RithmicState,
  followers: Omit<CloseFollowers, 'begunCloses'>,
  storage: StorageArea,
): Mutate {
  const begunCloses = createBegunCloses(storage, 'rithmicBegunCloses', close =>
    watchBarePosition({ ...followers, begunCloses }, close, notClosed),
  );

  return async (key, action, body, left) => {
    const contract = rithmicExpiry(body.symbol);
    const before = holding(state.read(key), contract);
    const stopped = stoppedContracts(before);
    if (contract && closes.includes(action) && stopped) {
      const about = `${state.account(key)?.label} · ${body.symbol}`;
      const side = Math.sign(before.position!.quantity);
      begunCloses.begin({ account: key, contract, about, side, stopped });
    }
    return mutate(key, action, body, left);
  };
}
