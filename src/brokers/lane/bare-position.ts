import { steadyNow } from '../../shell/steady-clock';
import { type BegunClose, type BegunCloses, graceLeft, lacksStop } from '../../trading/dangers/begun-closes';
import type { Dangers } from '../../trading/dangers/dangers';
import type { AccountReads } from '../../trading/dangers/left-orders';
import type { SentOrders } from '../../trading/sent-orders';

/** What follows the closes that have begun at a broker. */
export interface CloseFollowers {
  dangers: Pick<Dangers, 'watch' | 'tells'>;
  begunCloses: BegunCloses;
  sentOrders: Pick<SentOrders, 'entered'>;
  reads: AccountReads;
}

/** The cancels, the close behind them and the read that shows it may take so many ms. */
const grace = 3500;
/** Where the cancels take longer, a position is bare for so many ms by design, until the close behind them shows. */
const gap = 1500;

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
  const name = `bare ${contract}`;
  // What an earlier close left bare is so still.
  let bareSince = dangers.tells(account, name) ? Number.NEGATIVE_INFINITY : undefined;
  dangers.watch(
    {
      account,
      name,
      text: `${about} · ${text}`,
      stands() {
        bareSince = isOpen() && lacksStop(close, held()) ? (bareSince ?? steadyNow()) : undefined;
        return bareSince !== undefined && steadyNow() - bareSince >= gap;
      },
      looms: isOpen,
      // Another window may not have seen the position yet.
      isComing: () => begunCloses.stands(close) && !reads.isReadSince(account, begun),
      ended: () => begunCloses.end(close),
    },
    graceLeft(close, grace),
  );
}
