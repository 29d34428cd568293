import type { ZirivezOrder, ZirivezPosition } from '../../types';
import type { SentOrder } from '../orders/sent-orders';
import { workingOrders } from '../protection/left-orders';
import { exitSide, leavingSize } from '../records';
import { listLag } from '../times';
import { contractsLeft, isListed } from './heard';
import type { Core } from './state';

/** The Market orders of this page that VevozudU has taken, and of which neither a list nor the hub has told since. */
const takenOrders = ({ sent, ended, accountId }: Core, contractId: string): ZirivezOrder[] =>
  sent.flatMap(({ body, orderId: id, answer, listed, untagged }) => {
    const isTaken = answer === 'accepted' && !listed && !untagged;
    if (!isTaken || id === undefined || ended.has(id) || body.contractId !== contractId) return [];
    return { ...body, id, accountId };
  });

/** The whole position is on its way out, by what the hub has told and this page has sent since the last read. */
export function heardLeaving(core: Core, position: ZirivezPosition): boolean {
  const { known, guards } = core;
  const { contractId } = position;
  const recent = performance.now() - listLag;
  // Lists that don't show the position yet don't show its close either.
  const since = isListed(core, position) ? Math.max(known?.completeAt ?? 0, recent) : recent;
  // An entry that works beside the close keeps the position open, though the last list may have come too early for it.
  const heard = workingOrders(guards.get(contractId))
    .filter(({ order, at }) => at >= (order.side === exitSide(position) ? since : recent))
    .map(({ order }) => order);
  const taken = takenOrders(core, contractId).filter(({ id }) => heard.every(order => order.id !== id));
  const size = Math.max(1, contractsLeft(core, position));
  const leaving = leavingSize(position, [...heard, ...taken]);
  // What was sent from here and is larger than the position has turned it.
  return taken.length ? leaving === size : leaving >= size;
}

/** An order has left that may stand, and no list had shown it yet at a time. */
export const isUnseen = ({ answer, listed, recent }: SentOrder, time = Date.now()): boolean =>
  answer !== 'refused' && !listed && !recent.ended && time < recent.until;

/** An order of this page for the contract may stand, though the lists don't show it yet. */
export const awaitsSight = ({ sent }: Core, contractId: string): boolean =>
  sent.some(order => order.body.contractId === contractId && isUnseen(order));

/** The contracts that this page has just sent against a position, and with it, without a list that shows them yet. */
export function unseenContracts(core: Core, position: ZirivezPosition): { off: number; on: number } {
  const unseen = { off: 0, on: 0 };
  for (const sent of core.sent)
    if (sent.body.contractId === position.contractId && isUnseen(sent))
      unseen[sent.body.side === exitSide(position) ? 'off' : 'on'] += sent.body.size;
  return unseen;
}
