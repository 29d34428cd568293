import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import { type ActionResult, refused } from '../../../trading/action-result';
import { heldBy } from '../account/holdings';
import { ibkrPromise } from '../times';
import type { IbkrCore, PlainOrder, Target } from '../types';
import { directly, orderBody } from './body';
import { transmit } from './direct';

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
