import type { AverageSeries, TrendRegime } from './types';

/** Ages of a trend that are compared with each other: the longest one of each group, in bars, and its name. */
const ageGroups = [
  [4, '1–4'],
  [12, '5–12'],
  [30, '13–30'],
  [Infinity, '31+'],
] as const;

const longPeriod = 50;
const alignedShare = 0.75;

/** The place of the group that an age belongs to. */
export const ageGroup = (age: number): number => ageGroups.findIndex(([longest]) => age <= longest);

/** The trend of a bar, as old as its bias has lasted; nothing without a bias. */
export function trendRegime(
  averages: readonly AverageSeries[],
  index: number,
  close: number,
  direction: number | undefined,
  age: number,
): TrendRegime | undefined {
  if (!direction || !age) return undefined;
  let known = 0;
  let beyond = 0;
  for (const { period, values } of averages) {
    const value = values[index];
    if (period < longPeriod || value === undefined) continue;
    known++;
    if ((close - value) * direction > 0) beyond++;
  }
  return {
    direction,
    age,
    group: ageGroups[ageGroup(age)][1],
    alignment: !known ? 'absent' : beyond >= alignedShare * known ? 'aligned' : 'mixed',
  };
}
