import type { ActionResult } from '../../trading/action-result';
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
