/*
 * Finds the price zone, close to the current price, where levels of different families gather.
 * Levels near the price are sorted, a window no wider than the search radius slides over them, and
 * each window with enough levels is judged by groupOf. The best group wins by families, then by
 * number of levels, then by closeness to the price.
 */
import { reachOf } from '../measures';
import type { JournalLevel } from '../types';
import type { LevelConfluence } from './types';

const leastLevels = 3;
const leastFamilies = 2;
const manyFamilies = 3;
const leastUnits = 2;

type NamedLevel = readonly [identity: string, level: JournalLevel];

/** The group of some rising levels; nothing when they tell too much of the same. */
function groupOf(levels: readonly NamedLevel[]): LevelConfluence | undefined {
  // The map drops repeated identities, so the same level listed twice can't help to reach the
  // minimum of three.
  const kept = [...new Map(levels).values()];
  const families = new Set(kept.map(({ family }) => family)).size;
  const units = new Set(kept.map(({ key }) => key)).size;
  const isMixed = families >= manyFamilies || (families >= leastFamilies && units >= leastUnits);
  if (kept.length < leastLevels || !isMixed) return undefined;
  const low = levels[0][1].price;
  const high = levels[levels.length - 1][1].price;
  return { levels: kept, low, high, center: (low + high) / 2, families };
}

/** The zone near the price where the most kinds of levels lie together. */
export function commentaryConfluence(
  levels: readonly JournalLevel[],
  price: number | undefined,
  tickSize: number | undefined,
  typicalRange = 0,
): LevelConfluence | undefined {
  if (price === undefined || !Number.isFinite(price) || !(tickSize! > 0)) return undefined;
  const least = 4 * tickSize!;
  // The smaller of two caps applies, but never less than four ticks. At price 100, tick 0.25 and
  // range 5 it is min(max(1, 1), max(1, 0.08)) = 1.
  const radius = Math.min(
    Math.max(least, 0.2 * (typicalRange || 0)),
    Math.max(least, 0.0008 * Math.abs(price)),
  );
  const isWithin = (distance: number) => reachOf(distance) <= radius;
  const near = levels
    .filter(level => isWithin(Math.abs(level.price - price)))
    .sort((a, b) => a.price - b.price)
    .map((level): NamedLevel => [`${level.family}/${level.label}/${level.key}`, level]);

  const distance = ({ center }: LevelConfluence) => Math.abs(center - price);
  const isBetter = (group: LevelConfluence, than: LevelConfluence) =>
    (group.families - than.families ||
      group.levels.length - than.levels.length ||
      distance(than) - distance(group)) > 0;
  let best: LevelConfluence | undefined;
  let end = 0;
  near.forEach(([, anchor], start) => {
    // The end never moves back: prices rise, so whatever was within reach of one anchor is within
    // reach of the next.
    while (end < near.length && isWithin(near[end][1].price - anchor.price)) end++;
    const group = end - start < leastLevels ? undefined : groupOf(near.slice(start, end));
    if (group && (!best || isBetter(group, best))) best = group;
  });
  return best;
}
