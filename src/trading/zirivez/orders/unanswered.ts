import { afterEffect } from '../../dangers/unanswered';
import type { Core } from '../account/state';
import type { SentOrder } from './sent-orders';

/** Since when it has been known that an order stands. */
const knownSince = ({ answer, answeredAt, foundAt = Infinity }: SentOrder) =>
  Math.min(foundAt, answer === 'accepted' ? answeredAt : Infinity);

/**
 * The orders that exits no longer wait for, since they have no answer: each may be filled after the close that the
 * trader relies on.
 */
export function unansweredOrders({ sent, lane }: Core, patience: number): SentOrder[] {
  const now = Date.now();
  const { closedAt = 0 } = lane;
  return sent.filter(order => {
    const { answer, answeredAt, recent } = order;
    if (answer === 'awaited') return now - recent.sentAt >= patience;
    const overtaken = closedAt > recent.sentAt && closedAt < knownSince(order);
    const isLate = answeredAt - recent.sentAt >= patience;
    return answer !== 'refused' && overtaken && isLate && now - answeredAt < afterEffect;
  });
}
