import type { Panel } from '../panel';
import type { Trading } from './trading';

/** Orders on the chart, for whichever venue is active. */
export interface ChartOrders {
  /** A draft stands on the chart. */
  hasDraft(): boolean;
}

/** Connects the menu, the drafts, the lines and the drags of orders to the chart. */
export function wireChartOrders(_panel: Panel, _trading: () => Trading): ChartOrders {
  return { hasDraft: () => false };
}
