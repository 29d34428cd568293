import { ibkrAccountId, ibkrKey } from '../../../trading/accounts/account-key';
import type { BegunClose } from '../../../trading/dangers/begun-closes';
import { stoppedContracts } from '../../../trading/dangers/contract-holding';
import { type CloseFollowers, watchBarePosition } from '../../lane/bare-position';
import { heldBy } from '../account/holdings';
import type { IbkrAccounts } from '../accounts';
import { ibkrPromise } from '../times';
import type { IbkrCore, Instrument, Target } from '../types';

/** Has a line stay, should a close fail whose cancels leave, and another while nobody can read what became of it. */
export function watchBegunClose(
  accounts: Pick<IbkrAccounts, 'isUnread'>,
  followers: CloseFollowers,
  close: BegunClose,
): void {
  const { account, contract, about } = close;
  const bare =
    'Position SANS STOP, en tout ou en partie : ses stops sont annulés et sa fermeture n’est pas confirmée. Ferme-la ou protège-la.';
  watchBarePosition(followers, close, bare);
  const isComing = () => followers.begunCloses.stands(close);
  followers.dangers.watch(
    {
      account,
      name: `unread ${contract}`,
      isComing,
      text: `${about} · Position peut-être SANS STOP : une fermeture a commencé à annuler ses stops, et le compte ne peut pas être lu. Vérifie-la dans TWS.`,
      stands: () => isComing() && accounts.isUnread(ibkrAccountId(account)),
    },
    ibkrPromise.word,
  );
}

/** To be called before the cancels that lead to a close: every window then watches for a position that they leave bare. */
export function watchLostStop(core: IbkrCore, target: Target<Pick<Instrument, 'conId' | 'symbol'>>): void {
  const held = heldBy(core, target);
  const stopped = stoppedContracts(held);
  if (!stopped) return;
  const { account, instrument } = target;
  const about = `IBKR · ${account} · ${instrument.symbol}`;
  const side = Math.sign(held.position!.quantity);
  core.begunCloses.begin({ account: ibkrKey(account), contract: instrument.conId, about, side, stopped });
}
