import { pause } from '../../../shell/abortable';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import { freeContracts } from '../../../trading/dangers/contract-holding';
import { isUnreduced, tellHeldExit, tellRest } from '../../../trading/dangers/held-exits';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import { fromRelaySide } from '../../../trading/sides';
import type { Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { runReduction } from '../core';
import { ibkrPromise } from '../times';
import type { DirectOrder, IbkrCore, Instrument, OrderBody, PlainOrder } from '../types';
import { contextChanged, directly, orderBody } from './body';
import { direct, transmit } from './direct';
import { manageIbkrAccount } from './manage';
import { wantedExit } from './run-close';
import { exitUnread, readForExit } from './unread-close';

const changed = 'La position IBKR a changé : l’ordre n’est pas parti, il aurait ouvert une position.';

/** Whether an order does nothing but take off the position in futures that the last snapshot shows, or a part of it. */
export function isMarketExit(
  { accounts }: IbkrCore,
  { account, conId, secType, type, side, quantity }: Omit<OrderBody, 'exchange'>,
): boolean {
  const held = holdingIn(accounts.snapshot(), account, conId).position?.quantity ?? 0;
  return type === 'MKT' && secType !== 'STK' && reducingOrder(held, fromRelaySide(side), quantity);
}

function exitPart(
  core: IbkrCore,
  account: string,
  instrument: Instrument,
  order: PlainOrder,
  active: Active,
): Promise<ActionResult> {
  const { accounts, dangers } = core;
  const clicked = performance.now();
  const body = orderBody(account, instrument, order);
  const held = () => holdingIn(accounts.snapshot(), account, instrument.conId);
  const isOnSide = () => (held().position?.quantity ?? 0) * (order.side === 'SELL' ? 1 : -1) > 0;
  let before = held().position?.quantity;
  const exit = {
    ...wantedExit(core, account, instrument),
    isOpen: () => isUnreduced(before, held().position?.quantity),
  };

  async function send(turn: Turn, left: () => void): Promise<ActionResult> {
    const isRead = await readForExit(core, { account, instrument });
    if (!turn.active()) return unsent(contextChanged);
    if (!isRead) return exitUnread(core, { account, instrument }, order, left);
    if (!accounts.canTrade(account)) return refused(accounts.tradeMessage(account), { technical: true });
    if (!isMarketExit(core, body) || order.quantity > freeContracts(held())) {
      if (isOnSide() && freeContracts(held()) > 0) tellRest(dangers, exit, isOnSide);
      return unsent(changed);
    }
    before = held().position?.quantity;
    const decision = { revision: accounts.snapshot()?.revisions?.[account], reduceOnly: true } as const;
    left();
    const request = { ...body, ...directly('close'), ...decision };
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
  account: string,
  instrument: Instrument,
  { side, quantity }: PlainOrder,
  active: Active,
): Promise<ActionResult> {
  const order = { side, quantity, type: 'MKT' } as const;
  // The screen may be a read behind, and a close would then take off more than was asked for.
  const read = core.accounts.syncSnapshot(account, instrument.symbol).catch(() => {});
  await Promise.race([read, pause(ibkrPromise.exitRead)]);
  const { position, orders } = holdingIn(core.accounts.snapshot(), account, instrument.conId);
  const isExit = isMarketExit(core, { ...order, account, conId: instrument.conId });
  const isWhole = isExit && quantity === Math.abs(position!.quantity);
  // What was placed in TWS can't be cancelled from here, and shall not hold the exit back.
  if (isWhole && orders.every(({ owned }) => owned)) {
    const result = await manageIbkrAccount(core, 'flat', { account, instrument }, active);
    const now = holdingIn(core.accounts.snapshot(), account, instrument.conId).orders;
    const areGone = orders.length > 0 && !orders.some(({ id }) => now.some(row => row.id === id));
    return result.outcome === 'accepted' && areGone
      ? { ...result, text: `${result.text} · Ordres du contrat annulés` }
      : result;
  }
  return exitPart(core, account, instrument, order, active);
}

/** Whether an order is sent as an exit. The position may have come since the last read: then a new one tells. */
export async function provesExit(
  core: IbkrCore,
  account: string,
  instrument: Instrument,
  order: PlainOrder,
): Promise<boolean> {
  const isExit = () =>
    isMarketExit(core, { ...order, account, conId: instrument.conId, secType: stockType(instrument) });
  if (isExit()) return true;
  const read = core.accounts.syncSnapshot(account, instrument.symbol).catch(() => {});
  await Promise.race([read, pause(ibkrPromise.exitRead)]);
  return isExit();
}

/** Sends an order of the chart or the ladder: an exit at once, anything else once it is checked. */
export function placeIbkrOrder(
  core: IbkrCore,
  account: string,
  instrument: Instrument,
  order: DirectOrder,
  active: Active,
  intent?: 'open',
): Promise<ActionResult> {
  return isMarketExit(core, { ...order, account, conId: instrument.conId, secType: stockType(instrument) })
    ? sendMarketExit(core, account, instrument, order, active)
    : direct(core, account, instrument, order, active, intent);
}

const stockType = ({ secType }: Instrument) => (secType === 'STK' ? secType : undefined);
