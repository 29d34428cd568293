import { ibkrKey } from '../../../trading/accounts/account-key';
import type { BegunClose } from '../../lane/begun-closes';
import { steadyNow } from '../../lane/steady-clock';
import { holdingIn } from '../account/holdings';
import type { IbkrCore, Instrument } from '../types';

/** A stop works for the position of one contract, also while TWS has yet to cancel it. */
function hasStop({ position, orders }: ReturnType<typeof holdingIn>): boolean {
  const exit = (position?.quantity ?? 0) > 0 ? 'SELL' : 'BUY';
  return orders.some(({ type, side }) => type !== 'LMT' && type !== 'MKT' && side === exit);
}

/** How long a close may take to follow the last cancel. */
const bareLimit = 1500;

/** Has a line stay, should a close fail whose cancels leave, until the position is closed or has a stop again. */
export function watchBegunClose(
  { accounts, dangers, begunCloses }: Pick<IbkrCore, 'accounts' | 'dangers' | 'begunCloses'>,
  close: BegunClose,
): void {
  const { account, contract, about, side } = close;
  const held = () => holdingIn(accounts.snapshot(), account, Number(contract));
  const isOpen = () => Math.sign(held().position?.quantity ?? 0) === side;
  let bareSince: number | undefined;
  dangers.watch({
    account: ibkrKey(account),
    name: `bare ${contract}`,
    text: `${about} · Position SANS STOP : ses stops sont annulés et sa fermeture n’est pas confirmée. Ferme-la ou protège-la.`,
    // Between the last cancel and the close a position is bare by design.
    stands() {
      bareSince = isOpen() && !hasStop(held()) ? (bareSince ?? steadyNow()) : undefined;
      return bareSince !== undefined && steadyNow() - bareSince >= bareLimit;
    },
    whileBusy: true,
    looms: isOpen,
    isComing() {
      // A new window has yet to read the accounts.
      if (!accounts.snapshot()?.positionsReady) return true;
      return isOpen() && held().orders.some(({ status }) => status === 'PendingCancel');
    },
    ended: () => begunCloses.end(close),
  });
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
  const side = Math.sign(held.position?.quantity ?? 0);
  if (!side || !hasStop(held)) return () => {};
  const close = { account, contract: conId, about: `IBKR · ${account} · ${symbol}`, side };
  core.begunCloses.begin(close);
  const watch = () => watchBegunClose(core, close);
  watch();
  return watch;
}
