import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../../trading/action-result';
import { stoppedContracts } from '../../../trading/dangers/contract-holding';
import { tellHeldExit, type WantedExit } from '../../../trading/dangers/held-exits';
import { followExit } from '../../lane/followed-exit';
import type { Work } from '../../lane/lanes';
import { onceBegun } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { heldBy } from '../account/holdings';
import { isClosedNow, type Traded } from '../account/market-hours';
import { runExit } from '../core';
import { ibkrPromise } from '../times';
import type { IbkrCore, Instrument, PlainOrder, Target } from '../types';
import { directly, orderBody } from './body';
import { transmit } from './direct';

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
    program: 'TWS',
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
  const key = ibkrKey(target.account);
  const wanted = onceBegun(active);
  const run = (left: () => void) => runExit(core, target.account, wanted, turn => work(turn, left));
  return core.lanes.close(key, String(target.instrument.conId), () =>
    // The close that is under way tells of itself.
    core.lanes.exiting(key) ? run(() => {}) : tellHeldExit(core.dangers, wantedExit(core, target), run),
  );
}

const betweenReads = 300;

/** Reads an account ahead of an exit, again after a failure. False when it can't be read in time. */
export async function readForExit(core: IbkrCore, target: Target): Promise<boolean> {
  const begun = steadyNow();
  const left = () => {
    const limit = heldBy(core, target).orders.length
      ? ibkrPromise.closeRead.withOrders
      : ibkrPromise.closeRead.withoutOrders;
    return begun + limit - steadyNow();
  };
  while (left() > 0) {
    const read = core.accounts.syncSnapshot(target.account, target.instrument.symbol);
    const isRead = await Promise.race([
      read.then(
        () => true,
        () => false,
      ),
      pause(left()).then(() => false),
    ]);
    if (isRead) return true;
    if (!heldBy(core, target).orders.length) return false;
    await pause(Math.min(betweenReads, Math.max(0, left())));
  }
  return false;
}

/**
 * Sends an exit on the last known state of an account. The relay refuses it when anything has changed since, and it
 * can't open a position. Orders stay: once they are cancelled, it would refuse the exit behind them.
 */
export async function exitUnread(
  core: IbkrCore,
  target: Target,
  order: PlainOrder,
  left?: () => void,
): Promise<ActionResult> {
  const { position, orders } = heldBy(core, target);
  const revision = core.accounts.snapshot()?.revisions?.[target.account];
  if (!position || revision === undefined)
    return refused('Le compte IBKR ne peut pas être lu.', { technical: true });
  if (orders.length)
    return refused('Le compte IBKR ne peut pas être lu : ses ordres ouverts restent en place.', {
      technical: true,
    });
  const decision = { reduceOnly: true, revision } as const;
  const request = { ...orderBody(target, order), ...directly('close'), ...decision };
  left?.();
  return transmit(core, request, { symbol: target.instrument.symbol, clicked: performance.now() });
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
