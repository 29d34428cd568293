import { ibkrKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import { tellHeldExit, type WantedExit } from '../../../trading/dangers/held-exits';
import { followExit } from '../../lane/followed-exit';
import type { Work } from '../../lane/lanes';
import { onceBegun } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { heldBy } from '../account/holdings';
import { isClosedNow, type Traded } from '../account/market-hours';
import { runExit } from '../core';
import type { IbkrCore, Instrument, Target } from '../types';

/** The exit from a contract's position, as it is told while it can't leave. */
export function wantedExit(
  core: IbkrCore,
  target: Target<Pick<Instrument, 'conId' | 'symbol'> & Traded>,
): WantedExit {
  const { accounts } = core;
  const { account, instrument } = target;
  const { conId, symbol } = instrument;
  const held = () => heldBy(core, target).position;
  return {
    ...followExit(core, ibkrKey(account), String(conId), () => held()?.quantity ?? 0),
    account: ibkrKey(account),
    contract: String(conId),
    about: `IBKR · ${account} · ${symbol}`,
    advice: 'Ferme la position dans TWS.',
    // A flat account may still have orders to cancel.
    isMarketClosed: () => isClosedNow(core, instrument) && held() !== undefined,
    isReadSince: moment => accounts.isReadSince(moment, account),
    read: accounts.pollNow,
  };
}

/** Runs the close of a position in its lane, and has it told when it can't leave. `left` is to hear that it has. */
export function runClose(
  core: IbkrCore,
  target: Target,
  active: Active,
  work: (turn: Parameters<Work>[0], left: () => void) => Promise<ActionResult>,
): Promise<ActionResult> {
  const run = (left: () => void) =>
    runExit(core, target.account, onceBegun(active), turn => work(turn, left));
  // The close that is under way tells of itself.
  if (core.lanes.exiting(ibkrKey(target.account))) return run(() => {});
  return tellHeldExit(core.dangers, wantedExit(core, target), run);
}
