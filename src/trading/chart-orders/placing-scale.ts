import type { ChartPlot, PriceScale } from '../../chart/types';

/** The share of the plot that lies beyond the price, on the side where a level goes. */
const leastRoom = 0.25;

/** What decides on the chart's scale while the trader works on it. */
export interface PlacingMoment {
  /** The last drawing, which is still on the screen. */
  plot?: ChartPlot;
  last?: number;
  /** The placement that waits for its price, and whether its level lies below the market. */
  placement?: { readonly for: string };
  isBelow?: boolean;
  /** The line in the trader's hand. */
  held?: object;
}

/** The price up to which the plot has to reach, so that a level can be placed beyond the last one. */
export function roomFor({ lower, span }: PriceScale, last: number, isBelow: boolean): number {
  const far = isBelow ? lower + span : lower;
  return last + ((last - far) * leastRoom) / (1 - leastRoom);
}

/**
 * The plot makes room once, when a placing begins: else a stop below the day's low would have no place there. While a
 * line is in hand the scale stands still, or the price under the finger would be another one.
 */
export function createPlacingScale() {
  let placing: PlacingMoment['placement'];
  let room: number | undefined;
  let still: PriceScale | undefined;

  return {
    follow({ plot, last, placement, isBelow, held }: PlacingMoment): void {
      still = held && (still ?? plot);
      if (placement === placing) return;
      placing = placement;
      room = undefined;
      if (placement && plot && last !== undefined && isBelow !== undefined)
        room = roomFor(plot, last, isBelow);
    },
    plan: () => ({ scale: still, prices: room === undefined ? [] : [room] }),
  };
}
