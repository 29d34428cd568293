import type { BiasApproval, BiasReview } from '../types';
import { type OrderVerdict, requireApproved } from './check-order';
import { biasCancellation } from './order-block';

/**
 * Fails unless an order may go on, after asking the trader about a warning that he hasn't accepted yet. Call it
 * outside every lock and busy flag: no exit may wait for his answer.
 */
export async function approveOrder(
  verdict: OrderVerdict,
  approval: BiasApproval,
  review: (request: BiasReview) => Promise<boolean>,
): Promise<void> {
  const { block, warning } = verdict;
  if (!block && warning && approval.signature === undefined) {
    const ask = () => review(warning);
    if (!(await (approval.aside?.(ask) ?? ask()))) throw new Error(biasCancellation);
    approval.signature = warning.signature;
  }
  requireApproved(verdict, approval);
}
