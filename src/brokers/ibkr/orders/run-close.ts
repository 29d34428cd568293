import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import { canTurn } from '../../../trading/dangers/contract-holding';
import { tellHeldExit, type WantedExit } from '../../../trading/dangers/held-exits';
import type { Work } from '../../lane/lanes';
import { onceBegun } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { isClosedNow, type Traded } from '../account/market-hours';
import { runExit } from '../core';
import type { IbkrCore, Instrument } from '../types';

/** The exit from a contract's position, as it is told while it can't leave. */
export function wantedExit(
  core: IbkrCore,
  account: string,
  instrument: Pick<Instrument, 'conId' | 'symbol'> & Traded,
): WantedExit {
  const { accounts, dangers } = core;
  const { conId, symbol } = instrument;
  const since = () => accounts.positionTime(account, conId);
  // An order that no read has followed yet may have put another position in its place: he wants out of that one, too.
  function sureSince(): number | undefined {
    const isStale =
      !accounts.knowsOrders(account) || core.sentOrders.isSince(ibkrKey(account), accounts.lastRead());
    const known = holdingIn(accounts.snapshot(), account, conId);
    if (isStale || !accounts.isReadSince(Number.NEGATIVE_INFINITY, account) || canTurn(known))
      return undefined;
    // Where nothing is open or may open, he wants out of nothing.
    return since() ?? (known.orders.length ? undefined : 0);
  }
  let openedAt = sureSince();
  let leftAt = Number.POSITIVE_INFINITY;
  return {
    account: ibkrKey(account),
    contract: String(conId),
    about: `IBKR · ${account} · ${symbol}`,
    advice: 'Ferme la position dans TWS.',
    isOpen() {
      const quantity = holdingIn(accounts.snapshot(), account, conId).position?.quantity ?? 0;
      const entered = core.sentOrders.entered(ibkrKey(account), String(conId), Math.sign(quantity), leftAt);
      return (
        Math.abs(quantity) > entered &&
        (openedAt ?? since()) === since() &&
        !dangers.tells(ibkrKey(account), `bare ${conId}`)
      );
    },
    leaves() {
      openedAt = sureSince();
      leftAt = steadyNow();
    },
    // A flat account may still have orders to cancel.
    isMarketClosed: () =>
      isClosedNow(core, instrument) && holdingIn(accounts.snapshot(), account, conId).position !== undefined,
    isReadSince: moment => accounts.isReadSince(moment, account),
    read: accounts.pollNow,
  };
}

/** Runs the close of a position in its lane, and has it told when it can't leave. `left` is to hear that it has. */
export function runClose(
  core: IbkrCore,
  account: string,
  instrument: Instrument,
  active: Active,
  work: (turn: Parameters<Work>[0], left: () => void) => Promise<ActionResult>,
): Promise<ActionResult> {
  const run = (left: () => void) => runExit(core, account, onceBegun(active), turn => work(turn, left));
  // The close that is under way tells of itself.
  if (core.lanes.exiting(ibkrKey(account))) return run(() => {});
  return tellHeldExit(core.dangers, wantedExit(core, account, instrument), run);
}
