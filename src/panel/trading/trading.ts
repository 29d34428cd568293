import type { Accounts } from './wire-accounts';
import type { ChartOrders } from './wire-chart-orders';
import type { Groups } from './wire-groups';
import type { Ladder } from './wire-ladder';
import type { LossLimits } from './wire-loss-limits';
import type { Desk } from './wire-order-desk';
import type { Risk } from './wire-risk';
import type { WebOrder } from './wire-web-order';
import type { ZirivezAccounts } from './wire-zirivez';

declare module '../panel' {
  interface Panel {
    /** All that sends or guards orders. It is there whole or not at all. */
    trading?: Trading;
  }
}

/** The parts of trading. Every one is required: a guard that was forgotten doesn't compile. */
export interface Trading {
  readonly risk: Risk;
  readonly accounts: Accounts;
  readonly lossLimits: LossLimits;
  readonly zirivez: ZirivezAccounts;
  readonly webOrder: WebOrder;
  readonly desk: Desk;
  readonly groups: Groups;
  readonly chartOrders: ChartOrders;
  readonly ladder: Ladder;
}
