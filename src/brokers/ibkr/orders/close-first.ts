import { failureOf } from '../../../feeds/relays/relay-error';
import { pause } from '../../../shell/abortable';
import { type ActionResult, accepted } from '../../../trading/action-result';
import { freeContracts } from '../../../trading/dangers/contract-holding';
import { whileClosed } from '../../../trading/market-hours';
import { Halt, type Turn } from '../../lane/turn';
import { heldBy } from '../account/holdings';
import { isTooLateToCancel } from '../account/market-hours';
import type { IbkrCore, PlainOrder, Target } from '../types';
import { closingOrder } from './body';
import { cancelContractOrders } from './cancel';
import type { Decision } from './check';
import { restingText } from './followed';
import { isRefused } from './order-fates';
import { postCancel } from './post';

/** Sends the order that closes a position, and words the answer. */
export type SendClose = (order: PlainOrder, decision: Decision) => Promise<ActionResult>;

/** The ms before each look whether the position has gone. */
const fillDelays = [0, 200, 400, 800, 1600, 2000];
/** A close is refused when the account changed between the read and the request: a new read mends that. */
const mostTries = 3;
const gone = accepted('Position IBKR à plat.');
const leaving = accepted('Une fermeture est déjà en cours dans TWS.');

/** Sends the close beside the open orders; nothing when it is refused for them, and not for an outdated read. */
export async function leave(
  core: IbkrCore,
  target: Target,
  send: SendClose,
): Promise<ActionResult | undefined> {
  const { account, instrument } = target;
  const revisionNow = () => core.accounts.snapshot()?.revisions?.[account];
  for (let tries = 1; ; tries++) {
    const { position, orders } = heldBy(core, target);
    if (!position) return gone;
    const quantity = Math.sign(position.quantity) * Math.max(0, freeContracts({ position, orders }));
    if (!quantity) return leaving;
    const revision = revisionNow();
    try {
      return await send(closingOrder({ quantity }), { revision, reduceOnly: true });
    } catch (error) {
      // Without an answer it may have left: only a read tells.
      if (error instanceof Halt) return error.result;
      if (!failureOf(error).rejected) throw error;
      await core.accounts.syncSnapshot(account, instrument.symbol);
      if (revisionNow() === revision || tries === mostTries) return undefined;
    }
  }
}

/** What the next reads show of a position whose close has left. */
async function followClose(
  core: IbkrCore,
  target: Target,
  id: ActionResult['orderId'],
): Promise<'gone' | 'refused' | 'open'> {
  const { accounts } = core;
  for (const delay of fillDelays) {
    await pause(delay);
    await accounts.syncSnapshot(target.account, target.instrument.symbol).catch(() => {});
    const { positionsReady, orders } = accounts.snapshot() ?? {};
    if (!positionsReady || !accounts.knowsOrders(target.account)) continue;
    if (!heldBy(core, target).position) return 'gone';
    if (orders?.some(row => row.id === id && isRefused(row))) return 'refused';
  }
  return 'open';
}

/**
 * Closes a position while the market may soon be closed. Its orders are cancelled only once a read shows it gone: a stop
 * couldn't come back until the market opens. Nothing when TWS takes no close beside them and there is time to cancel
 * them first.
 */
export async function closeFirst(
  core: IbkrCore,
  turn: Turn,
  target: Target,
  send: SendClose,
): Promise<ActionResult | undefined> {
  const { account, instrument } = target;
  const { orders: before } = heldBy(core, target);
  const withdraw = core.resting.begin(account, instrument, before);
  const result = await leave(core, target, send);
  const state = result ? await followClose(core, target, result.orderId) : 'refused';
  if (!result || state === 'refused') {
    withdraw();
    // TWS may yet take up an order that it holds as inactive, behind the close that follows.
    if (result) await postCancel(core, account, Number(result.orderId)).catch(() => {});
    return isTooLateToCancel(core, instrument) ? whileClosed : undefined;
  }
  const isOlder = ({ id }: { id: number }) => before.some(order => order.id === id);
  const left = () => heldBy(core, target).orders.filter(isOlder);
  if (state === 'open') {
    const text = `${result.text} · Les ordres du contrat restent jusqu’à son exécution : vérifie la position.`;
    return left().length ? { ...result, text, disarm: true } : result;
  }
  // Whatever keeps an order open, the position has gone: what is left is told.
  await cancelContractOrders(core, turn, target, { afterClose: true }).catch(() => {});
  const done = result.outcome === 'accepted' ? result : gone;
  return left().length ? { ...done, text: `${done.text} · ${restingText(left())}`, disarm: true } : done;
}
