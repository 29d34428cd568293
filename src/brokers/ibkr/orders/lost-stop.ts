import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type BegunClose, graceLeft, lacksStop } from '../../../trading/dangers/begun-closes';
import { stoppedContracts } from '../../../trading/dangers/contract-holding';
import { holdingIn } from '../account/holdings';
import type { IbkrCore, Instrument } from '../types';

/** A close that has just left needs this long to show in a snapshot. */
const grace = 2500;
/** How long a close may take to follow the last cancel. */
const bareLimit = 1500;
/** For how long the account may go unread behind a begun close; dangers are looked at each second. */
const unreadLimit = 3900;

/** What follows a begun close. */
type Followers = Pick<IbkrCore, 'accounts' | 'dangers' | 'begunCloses' | 'sentOrders'>;

/** Has a line stay, should a close fail whose cancels leave, until the position is closed or has a stop again. */
export function watchBegunClose(
  { accounts, dangers, begunCloses, sentOrders }: Followers,
  close: BegunClose,
  wait = graceLeft(close, grace),
): void {
  const { account, contract, about, side, at: begun } = close;
  const held = () => holdingIn(accounts.snapshot(), account, Number(contract));
  // What he has entered since is another position.
  const entered = () => sentOrders.entered(ibkrKey(account), String(contract), side, begun);
  const isOpen = () => begunCloses.stands(close) && (held().position?.quantity ?? 0) * side > entered();
  // What an earlier close left bare is so still.
  let bareSince = dangers.tells(ibkrKey(account), `bare ${contract}`) ? Number.NEGATIVE_INFINITY : undefined;
  dangers.watch(
    {
      account: ibkrKey(account),
      name: `bare ${contract}`,
      text: `${about} · Position SANS STOP, en tout ou en partie : ses stops sont annulés et sa fermeture n’est pas confirmée. Ferme-la ou protège-la.`,
      // Between the last cancel and the close a position is bare by design.
      stands() {
        // After a time without a read, nobody waits for the close any more.
        const wasUnread = dangers.tells(ibkrKey(account), `unread ${contract}`);
        const since = wasUnread ? Number.NEGATIVE_INFINITY : steadyNow();
        bareSince = isOpen() && lacksStop(close, held()) ? (bareSince ?? since) : undefined;
        return bareSince !== undefined && steadyNow() - bareSince >= bareLimit;
      },
      looms: isOpen,
      isComing() {
        // Another window may not have seen the position yet.
        if (!accounts.isReadSince(begun, account)) return begunCloses.stands(close);
        return isOpen() && held().orders.some(({ status }) => status === 'PendingCancel');
      },
      ended: () => begunCloses.end(close),
    },
    wait,
  );
}

/** Has a line say that a position may be bare, while nobody can read what became of a begun close. */
export function watchUnreadClose({ accounts, dangers, begunCloses }: Followers, close: BegunClose): void {
  const { account, contract, about } = close;
  const isComing = () => begunCloses.stands(close);
  dangers.watch(
    {
      account: ibkrKey(account),
      name: `unread ${contract}`,
      isComing,
      text: `${about} · Position peut-être SANS STOP : une fermeture a commencé à annuler ses stops, et le compte ne peut pas être lu. Vérifie-la dans TWS.`,
      stands: () => isComing() && accounts.isUnread(account),
    },
    unreadLimit,
  );
}

/**
 * To be called before the cancels that lead to a close: every window then watches for a position that they leave bare.
 * Gives what to call once the close has left.
 */
export function watchLostStop(
  core: IbkrCore,
  account: string,
  { conId, symbol }: Pick<Instrument, 'conId' | 'symbol'>,
): () => void {
  const held = holdingIn(core.accounts.snapshot(), account, conId);
  const stopped = stoppedContracts(held);
  if (!stopped) return () => {};
  const about = `IBKR · ${account} · ${symbol}`;
  const side = Math.sign(held.position!.quantity);
  const close = core.begunCloses.begin({ account, contract: conId, about, side, stopped });
  return () => watchBegunClose(core, close, grace);
}
