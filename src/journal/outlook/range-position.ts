/*
 * Works out where the price stands in the range of a plan without direction, how much is traded in
 * that range's unit and whether the bar breaks out. The plan first yields a reference row. The one
 * bar chosen from that row then feeds both the volume reading and the breakout, so the two can't
 * speak of different bars. Nothing is kept between calls, and the caller passes the time in.
 */
import { isWholeBar, soundRange } from '../../market-time/candles/bars';
import { averageBars } from '../analysis/history-analysis';
import { rangePriceLocation } from '../range-location';
import type { ConsensusUnit, JournalPlan, JournalRow, PriceBounds } from '../types';
import { candleFrameWindow } from '../unit-window';
import { frameName } from '../units';
import { rangeBreakout } from './range-breakout';
import type { RangeBar, RangeReading, VolumeReading } from './types';

/** The bar in which a unit trades at a time, or the one that closed less than its own length ago. */
export function currentRangeBar(row: JournalRow | undefined, now: number): RangeBar | undefined {
  const bar = row?.bar;
  // The sum is finite only if both times are, so one test rejects a NaN in either.
  if (!row || !bar || bar.incomplete || !Number.isFinite(now + bar.time) || !soundRange(bar))
    return undefined;
  // A bar with a stamp later than now is refused. A missing lastTime or lastTrade compares as
  // false and passes.
  if (bar.time > now || bar.lastTime! > now || bar.lastTrade! > now) return undefined;
  const { closed, current } = row.averageSource ?? {};
  const end = candleFrameWindow(row.key, closed).endFor(bar);
  const interval = end - bar.time;
  // Written as a negation so that a NaN length is refused too.
  if (!(interval > 0)) return undefined;

  const forming = bar === current || Boolean(row.candle?.forming || bar.forming) || bar.closed === false;
  const partial = Boolean(row.partial || bar.partial);
  // The bar of a sliding unit ends now.
  if (forming) return now <= end ? { bar, end, forming, partial } : undefined;
  // Not forming isn't enough: the bar must be the last closed one itself, or the row's candle must
  // say that it is finished.
  const isClosed = bar === closed?.at(-1) || row.candle?.forming === false;
  // With a bar from 600 to 900 the length is 300, so it counts from 900 up to but not including
  // 1200.
  return isClosed && now >= end && now < end + interval ? { bar, end, forming, partial } : undefined;
}

/** The volume reading of the current bar of a unit. */
function rangeVolume(row: JournalRow | undefined, candle: RangeBar | undefined): VolumeReading {
  const forming = candle?.forming ?? false;
  const { volumeRatio, baseline = averageBars, averageSource } = row ?? {};
  // An undefined or NaN ratio fails the comparison, while 0 passes. A ratio against another number
  // of bars is dropped, since the sample count below would be wrong for it.
  if (!candle || !(volumeRatio! >= 0 && volumeRatio! < Infinity) || baseline !== averageBars)
    return { forming };
  // A finished bar is itself the last of the closed ones and must not count among those before it.
  // If averageBars were 3 and a, b, c, d had closed, a forming bar gets b, c, d and the finished d
  // gets a, b, c.
  const before = averageSource?.closed.slice(
    forming ? -averageBars : -averageBars - 1,
    forming ? undefined : -1,
  );
  const lacksTrades = before?.some(bar => !isWholeBar(bar));
  return {
    forming,
    volumeRatio,
    volumeSampleCount: averageBars,
    volumePartial: candle.partial || Boolean(lacksTrades),
  };
}

/** How much is traded in the current bar of a unit. */
export function commentaryVolumeReading(row: JournalRow | undefined, now: number): VolumeReading {
  return rangeVolume(row, currentRangeBar(row, now));
}

/**
 * Equal bounds are no range, so the width is above zero wherever this holds.
 */
const isRange = (bounds: PriceBounds | undefined): bounds is PriceBounds =>
  bounds !== undefined && Number.isFinite(bounds.high - bounds.low) && bounds.high > bounds.low;

/** The rows of a plan that have a range, neutral ones first, then the heaviest. */
function rangedRows({ recap, consensus }: JournalPlan): readonly JournalRow[] {
  const units: readonly ConsensusUnit[] = [...(recap ?? []), ...(consensus?.units ?? [])];
  // Weights 5 up, 2 neutral and 3 neutral come out as 3, 2, 5. The filter makes a new array, so
  // sorting leaves the plan alone.
  return units
    .filter(
      ({ direction, weight, row }) => Number.isFinite(direction) && weight > 0 && isRange(row?.rangeBounds),
    )
    .sort((a, b) => Number(b.direction === 0) - Number(a.direction === 0) || b.weight - a.weight)
    .map(({ row }) => row!);
}

/** Whether a range was read from a unit. */
function isRangeOf({ key, label, high, low }: NonNullable<JournalPlan['range']>, row: JournalRow): boolean {
  // The first identity that the range has decides alone; equal bounds count only when it has
  // neither key nor label.
  if (key !== undefined) return row.key === key;
  if (label !== undefined) return row.label === label;
  return row.rangeBounds?.high === high && row.rangeBounds.low === low;
}

/** Where the price stands in the range of a neutral plan, and whether it breaks out. */
export function commentaryRangePosition(
  plan: JournalPlan,
  row: JournalRow | undefined,
  price: number | undefined,
  { now, tickSize }: { now: number; tickSize?: number },
): RangeReading | undefined {
  if (plan.direction !== 0 || plan.openingGap) return undefined;
  const rows = rangedRows(plan);
  const range = isRange(plan.range) ? plan.range : undefined;
  const own = isRange(row?.rangeBounds) ? row : undefined;
  // The caller's row is tried first in both cases. If no unit matches the plan's range, the
  // reading goes on without a bar or a volume ratio.
  const reference = range
    ? [...(row ? [row] : []), ...rows].find(unit => isRangeOf(range, unit))
    : (own ?? rows[0]);
  const { regimeShift } = plan;
  // The bounds of a shift replace those of the unit only when both have the same key.
  const broken = regimeShift?.key === reference?.key && isRange(regimeShift) ? regimeShift : undefined;
  const bounds = range ?? broken ?? reference?.rangeBounds;
  const location = rangePriceLocation(
    Number.isFinite(price) ? price : reference?.reference,
    bounds?.low,
    bounds?.high,
  );
  if (!location) return undefined;

  const key = range?.key ?? reference?.key;
  const unit = range?.label ?? reference?.label ?? (key === undefined ? undefined : frameName(key));
  const candle = currentRangeBar(reference, now);
  const volume = rangeVolume(reference, candle);
  return {
    ...location,
    ...volume,
    key,
    unit,
    breakout: rangeBreakout(location, candle, volume, { now, tickSize, unit }),
    description: unit ? `${location.description} Unité de référence ${unit}.` : location.description,
  };
}
