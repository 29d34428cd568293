import { roundToTick } from '../../../market-time/levels/price-grid';
import type { VolatilityEntry } from '../types';

/** Levels on each side of the reference price. */
export const ladderSteps = 5;

/**
 * Prices around a reference, from the highest down. Their distance is `spacing` ticks, else a fifth of the unit's mean
 * range.
 */
export function priceLadder(
  price: number | undefined,
  tickSize: number,
  spacing: number | undefined,
  volatility: VolatilityEntry | undefined,
): number[] {
  if (!Number.isFinite(price) || !(tickSize > 0)) return [];
  const automatic = Math.round((volatility?.average ?? 0) / (ladderSteps * tickSize));
  const step = (spacing ?? Math.max(1, automatic)) * tickSize;
  const center = roundToTick(price!, tickSize);
  const places = Array.from({ length: ladderSteps }, (_, index) => ladderSteps - index);
  return [...places, ...places.toReversed().map(place => -place)].map(place =>
    roundToTick(center + place * step, tickSize),
  );
}

/** A price that the trader wants to be touched (TP) or not (SL). */
export interface PotLevel {
  /** Which of his two levels it is. */
  index: 0 | 1;
  price: number;
}

/** What a price is for a position on a side; nothing at the reference itself. */
export function roleOf(price: number, reference: number | undefined, side: number): 'TP' | 'SL' | undefined {
  const distance = (price - reference!) * side;
  return distance > 0 ? 'TP' : distance < 0 ? 'SL' : undefined;
}

/** How far the market went since the reference price was frozen. */
export interface ObservedRange {
  low: number;
  high: number;
}

/** A level that the market reached since then. */
export interface ReachedLevel {
  price: number;
  /** Absent for a level of the ladder. */
  index?: 0 | 1;
  role: 'TP' | 'SL';
  /** Share of the way that the market went; above 1 it went on. */
  progress: number;
  overshoot: number;
}

/** The trader's levels that were reached, or without any the farthest of the ladder on each side. */
export function reachedLevels(
  reference: number,
  side: number,
  { low, high }: ObservedRange,
  levels: readonly PotLevel[],
  ladder: readonly number[],
): ReachedLevel[] {
  const isReached = (price: number) =>
    price > reference ? high >= price : price < reference && low <= price;
  const farthest = () => [
    ladder.find(price => price > reference && isReached(price)),
    ladder.findLast(price => price < reference && isReached(price)),
  ];
  const watched = levels.length
    ? levels
    : farthest().flatMap(price => (price === undefined ? [] : [{ price, index: undefined }]));
  return watched
    .filter(({ price }) => isReached(price))
    .map(({ price, index }) => {
      const overshoot = price > reference ? high - price : price - low;
      return {
        price,
        index,
        role: (price - reference) * side > 0 ? 'TP' : 'SL',
        progress: 1 + overshoot / Math.abs(price - reference),
        overshoot,
      };
    });
}
