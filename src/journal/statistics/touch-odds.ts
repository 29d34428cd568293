import { mean } from '../../market-time/indicators/means';
import { comparableWindows, minimumPotCases, presentState, priceDust } from './comparable-windows';
import type { BiasStudy, LevelTouches, PathTouch, TouchDeadline, TouchOdds } from './types';

/** The shortest, the longest, the mean and the median of some delays; nothing without any. */
function delayStatistics(delays: readonly number[]): Pick<LevelTouches, 'min' | 'max' | 'mean' | 'median'> {
  if (!delays.length) return {};
  return {
    min: Math.min(...delays),
    max: Math.max(...delays),
    mean: mean(delays),
    median: medianOf(delays),
  };
}

/** The middle of some values, or the mean of the two middle ones; nothing without any. */
export function medianOf(values: readonly number[]): number | undefined {
  const sorted = Float64Array.from(values).sort();
  const { length } = sorted;
  return length ? (sorted[(length - 1) >> 1] + sorted[length >> 1]) / 2 : undefined;
}

export interface TouchOptions {
  /** Side of the position, for the place of its target among two compared prices. */
  side?: number;
  /** With 2 the last two prices are compared: which of them is touched first. */
  compared?: number;
  /** Counts only the cases whose bar it accepts. */
  accepts?(index: number): boolean;
}

/**
 * How often and how soon the price touched levels as far away as these, in past situations with the same bias and
 * volatility. Distances are measured in mean ranges. Nothing when the study can't tell, or for a level at the price.
 */
export function oddsOfTouching(
  study: BiasStudy,
  price: number,
  levels: readonly number[],
  deadline: TouchDeadline,
  { side = 1, compared = 0, accepts }: TouchOptions = {},
): TouchOdds | undefined {
  const { direction: bias, volatility } = presentState(study);
  if (study.pending || bias === undefined || !volatility || !levels.length) return undefined;
  const targets = levels.map(level => ({
    side: Math.sign(level - price),
    distance: Math.abs(level - price) / volatility.average,
    hits: 0,
    maintainedHits: 0,
    delays: [] as number[],
  }));
  if (!targets.every(({ side: away, distance }) => away && Number.isFinite(distance))) return undefined;

  const { windows, ends, elapsed } = comparableWindows(study, deadline);
  const { bars } = study;
  const pair = compared === 2 ? targets.slice(-2) : [];
  const first: TouchOdds['first'] = { levels: [0, 0], ambiguous: 0, neither: 0 };
  let total = 0;
  let maintained = 0;
  for (const { index, stop, stayed, scale } of windows) {
    if (accepts && !accepts(index)) continue;
    total++;
    if (stayed) maintained++;
    const touches = targets.map(target => {
      const level = bars[index].c + target.side * (target.distance * scale - priceDust);
      for (let place = index + 1; place < stop; place++) {
        const { h, l } = bars[place];
        if (target.side > 0 ? h < level : l > level) continue;
        target.hits++;
        if (stayed) target.maintainedHits++;
        target.delays.push(elapsed ? ends[place] - ends[index] : place - index);
        return place;
      }
      return Infinity;
    });
    if (pair.length < 2) continue;
    const [one, other] = touches.slice(-2);
    if (one !== other) first.levels[one < other ? 0 : 1]++;
    else if (one === Infinity) first.neither++;
    else first.ambiguous++;
  }

  const [one, other] = pair;
  return {
    total,
    maintained,
    volatility,
    bias,
    tp: other && one.side !== other.side ? (one.side === side ? 0 : 1) : undefined,
    first,
    elapsed,
    levels: targets.map(({ hits, maintainedHits, delays }) => ({
      hits,
      maintainedHits,
      ...delayStatistics(delays),
    })),
  };
}

/** How often the ends of projected paths were touched within some bars, each for itself. */
export function projectionTouchProbabilities(
  study: BiasStudy,
  anchor: number,
  paths: readonly (readonly number[])[] = [],
  steps: number,
): PathTouch[] {
  const ends = paths.map(path => path[path.length - 1]);
  const isAway = (price: number | undefined) => Number.isFinite(price) && price !== anchor;
  const levels = ends.filter(isAway);
  const odds = steps > 0 ? oddsOfTouching(study, anchor, levels, { count: steps }) : undefined;
  let next = 0;
  return ends.map(price => {
    const level = isAway(price) ? odds?.levels[next++] : undefined;
    const total = level ? odds!.total : 0;
    return { price, total, probability: level && total >= minimumPotCases ? level.hits / total : undefined };
  });
}
