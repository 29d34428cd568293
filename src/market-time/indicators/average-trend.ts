import { type AverageMetrics, type Averages, closeSmaIndices, percent } from './averages';

/** A trend and how clear it is. */
export interface TrendReading {
  direction: 'Bull' | 'Bear' | 'Range';
  strength: 'Strong' | 'Normal' | 'Weak';
  /** The votes for each side, where the trend comes from votes. */
  bull?: number;
  bear?: number;
  neutral?: number;
  label?: string;
  detail?: string;
}

type TrendAverages = readonly (Pick<AverageMetrics, 'value' | 'change'> | null | undefined)[];

// Both in per cent.
const comparisonTolerance = 0.02;
const slopeTolerance = 0.01;

const fast = 0;
const medium = 1;
const middle = 2;
const slow = 3;
const hundred = 4;
const twoHundred = 6;

function trendVote(value: number, tolerance: number): number {
  return Math.abs(value) <= tolerance ? 0 : Math.sign(value);
}

/** The vote of a against b; null unless both are known and b is above 0. */
function smaComparison(a: number | undefined, b: number | undefined): number | null {
  if (!Number.isFinite(a) || !Number.isFinite(b) || b! <= 0) return null;
  return trendVote(percent(a! - b!, b)!, comparisonTolerance);
}

/** The votes of the price, of the two pairs of averages and of the slopes of the medium and the slow one. */
function averageVotes(averages: TrendAverages, price: number): number[] | null {
  const value = (position: number) => averages[position]?.value;
  const mediumChange = averages[medium]?.change;
  const slowChange = averages[slow]?.change;
  if (!Number.isFinite(mediumChange) || !Number.isFinite(slowChange)) return null;
  const votes = [
    smaComparison(price, value(medium)),
    smaComparison(value(fast), value(medium)),
    smaComparison(value(medium), value(slow)),
    trendVote(mediumChange!, slopeTolerance),
    trendVote(slowChange!, slopeTolerance),
  ];
  return votes.every(vote => vote !== null) ? votes : null;
}

/** The trend that votes of 1, 0 and -1 agree on. The first vote is the price's: no trend goes against it. */
function classifyTrendVotes(votes: readonly number[]): TrendReading {
  const bull = votes.filter(vote => vote > 0).length;
  const bear = votes.filter(vote => vote < 0).length;
  const neutral = votes.length - bull - bear;
  const score = bull - bear;
  const agreement = Math.abs(score) / votes.length;
  if (Math.abs(score) < 2 || votes[0] * score < 0) {
    const calm = neutral / votes.length;
    const strength = calm >= 0.8 ? 'Strong' : calm >= 0.4 ? 'Normal' : 'Weak';
    return { direction: 'Range', strength, bull, bear, neutral };
  }
  const strength = agreement >= 0.8 && votes[0] ? 'Strong' : agreement >= 0.6 ? 'Normal' : 'Weak';
  return { direction: score > 0 ? 'Bull' : 'Bear', strength, bull, bear, neutral };
}

/** The trend of a list of simple or exponential averages; null while one that votes is missing. */
export function movingAverageTrend(
  averages: TrendAverages | null | undefined,
  price: number,
): TrendReading | null {
  const votes = averages && averageVotes(averages, price);
  return votes ? classifyTrendVotes(votes) : null;
}

export const perfectSmaLabels = {
  up: 'Perfect Strong Up Trend',
  down: 'Perfect Strong Down Trend',
} as const;

const perfectTrends: Record<1 | -1, TrendReading> = {
  1: {
    direction: 'Bull',
    strength: 'Strong',
    label: perfectSmaLabels.up,
    detail: 'Dernier prix > SMA 10 > 20 > 35 > 50 > 100 > 200 Close',
  },
  [-1]: {
    direction: 'Bear',
    strength: 'Strong',
    label: perfectSmaLabels.down,
    detail: 'Dernier prix < SMA 10 < 20 < 35 < 50 < 100 < 200 Close',
  },
};

/** The trend when the price and all averages of the close stand in order; null otherwise. */
export function perfectSmaTrend(averages: Averages | null | undefined, price: number): TrendReading | null {
  const first = averages?.[closeSmaIndices[0]]?.value;
  const side = price > first! ? 1 : -1;
  // Asked for every unit at every price: it stops at the first average out of order.
  let before = price;
  for (const position of closeSmaIndices) {
    const value = averages?.[position]?.value;
    if (!(Number.isFinite(value) && side * (before - value!) > 1e-8)) return null;
    before = value!;
  }
  return perfectTrends[side];
}

/** The trend of the simple averages: their perfect order, else the votes of the whole stack. */
export function smaTrend(averages: TrendAverages | null | undefined, price: number): TrendReading | null {
  const perfect = perfectSmaTrend(averages, price);
  if (perfect) return perfect;
  const votes = averages && averageVotes(averages, price);
  if (!votes) return null;
  const stack = averages[middle]
    ? [fast, medium, middle, slow, hundred, twoHundred]
    : [fast, medium, slow, hundred, twoHundred];
  const alignment = stack
    .slice(1)
    .map((position, i) => smaComparison(averages[stack[i]]?.value, averages[position]?.value))
    .filter(vote => vote !== null);
  return classifyTrendVotes([votes[0], ...alignment, ...votes.slice(3)]);
}
