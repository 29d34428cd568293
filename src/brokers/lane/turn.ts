import type { ActionResult } from '../../trading/action-result';
import { type OrderVerdict, requireApproved } from '../../trading/risk/orders/check-order';
import { ReviewNeeded } from '../../trading/risk/orders/order-block';
import type { BiasApproval } from '../../trading/risk/types';

/** One operation on an account at a relay, as each of its steps sees it. */
export interface Turn {
  /** The caller still wants it, and no exit has called it back. Ask after every wait. */
  active(): boolean;
  /** The bias warning that the trader has accepted for it. */
  readonly approval: BiasApproval;
}

/** For a close: once begun it goes on, wherever the chart goes meanwhile. The stops may be gone by then. */
export const onceBegun = (active: () => boolean): (() => boolean) => (active() ? () => true : active);

/** Ends an operation with its result, from however deep a step. */
export class Halt extends Error {
  readonly result: ActionResult;

  constructor(result: ActionResult) {
    super(result.text);
    this.result = result;
  }
}

/**
 * Fails unless an entry may leave. A warning that the trader has yet to read ends this attempt: the lane asks him
 * with nothing held, and runs the operation once more.
 */
export function requireVerdict({ approval }: Turn, verdict: OrderVerdict): void {
  if (!verdict.block && verdict.warning && approval.signature === undefined)
    throw new ReviewNeeded(verdict.warning);
  requireApproved(verdict, approval);
}
