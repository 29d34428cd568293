import { supportResistance } from '../../../chart/indicators/chart-price-indicators';
import { roundToTick } from '../../../market-time/levels/price-grid';
import type { Bar } from '../../../market-time/types';
import { reachOf } from '../../measures';
import type { BiasStudy } from '../../statistics/types';
import type { PriceBounds } from '../../types';
import { entryLevelProjection, type ProjectionRequest } from '../levels/level-projection';
import type { TradeLevelProjection, TradeSide } from '../types';

/** A tested bound of a range that the last bar turned back from. */
export interface RangeRejection extends PriceBounds {
  /** 1 at the support, -1 at the resistance. */
  side: TradeSide;
  /** The farther of the bound and the bar's wick. */
  extreme: number;
}

const readBars = 120;
const nearShare = 0.22;
const nearTicks = 10;
const levels = { touches: 2, ticks: nearTicks, requireSweep: false };
/** What a whole number of ticks may be passed by: rounding only. */
const slack = 1 + 1e-7;

/** Finds the rejection that the last bar shows at a price still near the bound. */
export function rangeRejection(
  bars: readonly Bar[],
  tickSize: number,
  price: number,
): RangeRejection | undefined {
  const bar = bars[bars.length - 1];
  if (!bar || !(tickSize > 0)) return undefined;
  const tested = supportResistance(bars, tickSize, levels);
  const low = tested.find(({ field }) => field === 'l')?.price ?? Number.NaN;
  const high = tested.find(({ field }) => field === 'h')?.price ?? Number.NaN;
  if (!(price > low && price < high)) return undefined;
  const near = Math.min(nearShare * (high - low), nearTicks * tickSize) * slack;
  const { o, h, l, c } = bar;
  const wick = 2 * tickSize * slack;
  const isLow = price - low <= near && l - low <= wick && c - low >= reachOf(tickSize) && c > o;
  if (isLow) return { side: 1, low, high, extreme: Math.min(low, l) };
  const isHigh = high - price <= near && high - h <= wick && high - c >= reachOf(tickSize) && c < o;
  return isHigh ? { side: -1, low, high, extreme: Math.max(high, h) } : undefined;
}

/** Projects the trade of a rejection: its stop stands beyond the rejected extreme, its target ends at the middle. */
export function rangeProjection(
  { side, low, high, extreme }: RangeRejection,
  bars: readonly Bar[],
  request: Omit<ProjectionRequest, 'side'>,
): TradeLevelProjection {
  return entryLevelProjection(bars, {
    ...request,
    side,
    invalidationPrice: extreme,
    targetLimit: roundToTick((low + high) / 2, request.tickSize ?? 0),
  });
}

interface KnownCases {
  tickSize: number;
  /** By place of the bar: the side of its rejection, or 0. */
  sides: Map<number, number>;
}

const knownCases = new WeakMap<BiasStudy, KnownCases>();

/** Tells of each past bar of a study whether it rejected a range on the same side. */
export function comparableRangeCase(
  study: BiasStudy,
  tickSize: number,
  side: TradeSide,
): (index: number) => boolean {
  let known = knownCases.get(study);
  if (known?.tickSize !== tickSize) knownCases.set(study, (known = { tickSize, sides: new Map() }));
  const { sides } = known;
  return index => {
    let found = sides.get(index);
    if (found === undefined) {
      const bars = study.bars.slice(Math.max(0, index + 1 - readBars), index + 1);
      found = rangeRejection(bars, tickSize, bars[bars.length - 1].c)?.side ?? 0;
      sides.set(index, found);
    }
    return found === side;
  };
}
