import type { StorageArea } from '../../../shell/host';
import {
  type BegunClose,
  createBegunCloses,
  graceLeft,
  lacksStop,
} from '../../../trading/dangers/begun-closes';
import { type ContractHolding, stoppedContracts } from '../../../trading/dangers/contract-holding';
import type { Dangers } from '../../../trading/dangers/dangers';
import type { SentOrders } from '../../../trading/sent-orders';
import { type RithmicAction, rithmicExpiry } from '../rows';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** The actions that trade against a whole position. */
export const closes: readonly RithmicAction[] = ['flat', 'flat-protected', 'reverse'];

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
  sent: Pick<SentOrders, 'entered'>,
): Mutate {
  const begunCloses = createBegunCloses(storage, 'rithmicBegunCloses', watch);

  function watch(close: BegunClose): void {
    const { account, contract, about, side, at: begun } = close;
    const held = () => holding(state.read(account), String(contract));
    const isOnSide = ({ position }: ContractHolding) => (position?.quantity ?? 0) * side > 0;
    // After its end, a position on the same side is another; so is what he has entered since.
    const isOpen = () =>
      begunCloses.stands(close) &&
      (held().position?.quantity ?? 0) * side > sent.entered(account, String(contract), side, begun) &&
      state.since(account, begun).every(read => isOnSide(holding(read, String(contract))));
    dangers.watch(
      {
        account,
        name: `bare ${contract}`,
        text: `${about} · Position sans stop, en tout ou en partie : la fermeture n’a pas abouti. Ferme-la ou replace un stop.`,
        stands: () => isOpen() && lacksStop(close, held()),
        looms: isOpen,
        // Another window may not have seen the position yet.
        isComing: () => begunCloses.stands(close) && !state.since(account, begun).length,
        ended: () => begunCloses.end(close),
      },
      graceLeft(close, grace),
    );
  }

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
