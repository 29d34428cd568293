import { pause } from '../../../shell/abortable';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import { freeContracts } from '../../../trading/dangers/contract-holding';
import { isUnreduced, tellHeldExit, tellRest } from '../../../trading/dangers/held-exits';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import { fromRelaySide } from '../../../trading/sides';
import type { Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { heldBy } from '../account/holdings';
import { runReduction } from '../core';
import { ibkrPromise } from '../times';
import type { DirectOrder, IbkrCore, Instrument, PlainOrder, Target } from '../types';
import { contextChanged, directly, orderBody } from './body';
import { direct, transmit } from './direct';
import { manageIbkrAccount } from './manage';
import { exitUnread, readForExit, wantedExit } from './run-close';

const changed = 'La position IBKR a changé : l’ordre n’est pas parti, il aurait ouvert une position.';

/** Whether an order does nothing but take off the position in futures that the last snapshot shows, or a part of it. */
export function isMarketExit(
  core: IbkrCore,
  target: Target<Pick<Instrument, 'conId' | 'secType'>>,
  { type, side, quantity }: PlainOrder,
): boolean {
  const held = heldBy(core, target).position?.quantity ?? 0;
  const isFuture = target.instrument.secType !== 'STK';
  return type === 'MKT' && isFuture && reducingOrder(held, fromRelaySide(side), quantity);
}

/** Reads the account for a moment: the last read may be older than the position. */
async function lookAgain({ accounts }: IbkrCore, { account, instrument }: Target): Promise<void> {
  const read = accounts.syncSnapshot(account, instrument.symbol).catch(() => {});
  await Promise.race([read, pause(ibkrPromise.exitRead)]);
}

function exitPart(core: IbkrCore, target: Target, order: PlainOrder, active: Active): Promise<ActionResult> {
  const { accounts, dangers } = core;
  const { account, instrument } = target;
  const clicked = performance.now();
  const held = () => heldBy(core, target);
  const isOnSide = () => (held().position?.quantity ?? 0) * (order.side === 'SELL' ? 1 : -1) > 0;
  let before = held().position?.quantity;
  const exit = {
    ...wantedExit(core, target),
    isOpen: () => isUnreduced(before, held().position?.quantity),
  };

  async function send(turn: Turn, left: () => void): Promise<ActionResult> {
    const isRead = await readForExit(core, target);
    if (!turn.active()) return unsent(contextChanged);
    if (!isRead) return exitUnread(core, target, order, left);
    if (!accounts.canTrade(account)) return refused(accounts.tradeMessage(account), { technical: true });
    if (!isMarketExit(core, target, order) || order.quantity > freeContracts(held())) {
      if (isOnSide() && freeContracts(held()) > 0) tellRest(dangers, exit, isOnSide);
      return unsent(changed);
    }
    before = held().position?.quantity;
    const decision = { revision: accounts.snapshot()?.revisions?.[account], reduceOnly: true } as const;
    left();
    const request = { ...orderBody(target, order), ...directly('close'), ...decision };
    return transmit(core, request, { symbol: instrument.symbol, clicked });
  }
  const run = (left: () => void) => runReduction(core, account, active, turn => send(turn, left));
  // The close that is under way tells of itself.
  return core.lanes.exiting(ibkrKey(account)) ? run(() => {}) : tellHeldExit(dangers, exit, run);
}

/**
 * Sends a market order as the exit that it is: no pause and no rule holds it back, and it opens nothing when a stop has
 * just filled. The whole position takes its orders along.
 */
export async function sendMarketExit(
  core: IbkrCore,
  target: Target,
  { side, quantity }: PlainOrder,
  active: Active,
): Promise<ActionResult> {
  const order = { side, quantity, type: 'MKT' } as const;
  // A close on an older read would take off more than was asked for.
  await lookAgain(core, target);
  const { position, orders } = heldBy(core, target);
  const isWhole = isMarketExit(core, target, order) && quantity === Math.abs(position!.quantity);
  // What was placed in TWS can't be cancelled from here, and shall not hold the exit back.
  if (isWhole && orders.every(({ owned }) => owned)) {
    const result = await manageIbkrAccount(core, 'flat', target, active);
    const now = heldBy(core, target).orders;
    const areGone = orders.length > 0 && !orders.some(({ id }) => now.some(row => row.id === id));
    return result.outcome === 'accepted' && areGone
      ? { ...result, text: `${result.text} · Ordres du contrat annulés` }
      : result;
  }
  return exitPart(core, target, order, active);
}

/** Whether an order is sent as an exit. The position may have come since the last read: then a new one tells. */
export async function provesExit(core: IbkrCore, target: Target, order: PlainOrder): Promise<boolean> {
  if (isMarketExit(core, target, order)) return true;
  await lookAgain(core, target);
  return isMarketExit(core, target, order);
}

/** Sends an order of the chart or the ladder: an exit at once, anything else once it is checked. */
export function placeIbkrOrder(
  core: IbkrCore,
  target: Target,
  order: DirectOrder,
  active: Active,
): Promise<ActionResult> {
  return isMarketExit(core, target, order)
    ? sendMarketExit(core, target, order, active)
    : direct(core, target, order, active);
}
