import { type BegunClose, type BegunCloses, graceLeft, lacksStop } from '../../trading/dangers/begun-closes';
import type { Dangers } from '../../trading/dangers/dangers';
import type { AccountReads } from '../../trading/dangers/left-orders';
import type { SentOrders } from '../../trading/sent-orders';

/** What follows the closes that have begun at a broker. */
export interface CloseFollowers {
  dangers: Pick<Dangers, 'watch'>;
  begunCloses: BegunCloses;
  sentOrders: Pick<SentOrders, 'entered'>;
  reads: AccountReads;
}

/** The cancels, the close behind them and the read that shows it may take so many ms. */
const grace = 3500;

/**
 * Has a line stay, should a close fail ahead of which the stops were cancelled, until the position is closed or has a
 * stop again.
 */
export function watchBarePosition(
  { dangers, begunCloses, sentOrders, reads }: CloseFollowers,
  close: BegunClose,
  text: string,
): void {
  const { account, about, side, at: begun } = close;
  const contract = String(close.contract);
  const held = () => reads.held(account, contract);
  // What he has entered since is another position.
  const entered = () => sentOrders.entered(account, contract, side, begun);
  const isOpen = () => begunCloses.stands(close) && (held().position?.quantity ?? 0) * side > entered();
  dangers.watch(
    {
      account,
      name: `bare ${contract}`,
      text: `${about} · ${text}`,
      stands: () => isOpen() && lacksStop(close, held()),
      looms: isOpen,
      // Another window may not have seen the position yet.
      isComing: () => begunCloses.stands(close) && !reads.isReadSince(account, begun),
      ended: () => begunCloses.end(close),
    },
    graceLeft(close, grace),
  );
}
