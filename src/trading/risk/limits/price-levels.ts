import type { ChartLevel } from '../../../market-time/types';
import type { RiskState } from '../types';

/**
 * The prices at which a position of `slope` USD a point has lost each distance. With a tick size they go to the tick
 * farther from the price: the first at which the loss is reached.
 */
export function lossPriceLevels(
  price: number | undefined,
  slope: number | undefined,
  distances: readonly (readonly [tag: string, distance: number | undefined])[],
  tickSize?: number,
): ChartLevel[] {
  if (!Number.isFinite(price) || !Number.isFinite(slope) || !slope) return [];
  const onGrid = (level: number) => {
    if (!tickSize || tickSize < 0) return level;
    const ticks = level / tickSize;
    return (slope > 0 ? Math.floor(ticks + 1e-8) : Math.ceil(ticks - 1e-8)) * tickSize;
  };
  return distances.flatMap(([tag, distance]): ChartLevel[] => {
    const level = price! - (distance ?? Number.NaN) / slope;
    if (!Number.isFinite(level)) return [];
    return [{ label: tag, tag, price: onGrid(level), color: '#ff4f61', kind: 'risk-limit' }];
  });
}

/** The prices at which a position reaches the account's daily and total loss limits. */
export function riskPriceLevels(
  risk: RiskState | undefined,
  price: number | undefined,
  quantity: number,
  dollarsPerPoint: number,
): ChartLevel[] {
  if (!risk?.ready) return [];
  return lossPriceLevels(price, quantity * dollarsPerPoint, [
    ['Daily Max Loss', risk.daily > 0 ? risk.daily + risk.dailyPnl! : undefined],
    ['Max Loss', risk.maximum > 0 ? risk.maximum + risk.totalPnl : undefined],
  ]);
}
