import type { Core } from '../account/state';
import type { SentOrder } from './sent-orders';

/** For how many ms after its late answer an order that a close has overtaken is named as what it may have opened. */
const afterEffect = 30_000;

/**
 * The orders that exits no longer wait for, since they have no answer: each may be filled after the close that the
 * trader relies on.
 */
export function unansweredOrders({ sent, lane }: Core, patience: number): SentOrder[] {
  const now = Date.now();
  return sent.filter(({ answer, answeredAt, recent: { sentAt } }) => {
    if (answer === 'awaited') return now - sentAt >= patience;
    const overtaken = answeredAt - sentAt >= patience && (lane.closedAt ?? 0) > sentAt;
    return answer !== 'refused' && overtaken && now - answeredAt < afterEffect;
  });
}
