/** How often each duration was seen, in minutes. */
export type DurationTally = Map<number, number>;

/** What a list of durations says, in minutes. */
export interface Durations {
  median: number;
  mean: number;
  min: number;
  max: number;
  /** The most frequent one; the shortest of equals. */
  mode: number;
}

/** Counts a duration. */
export function tally(durations: DurationTally, minutes: number): void {
  durations.set(minutes, (durations.get(minutes) ?? 0) + 1);
}

/** The figures of counted durations; nothing without any. */
export function tallyStats(durations: DurationTally): Durations | undefined {
  if (!durations.size) return undefined;
  const sorted = [...durations].sort(([a], [b]) => a - b);
  let n = 0;
  let sum = 0;
  let [mode, most] = sorted[0];
  for (const [minutes, count] of sorted) {
    n += count;
    sum += minutes * count;
    if (count > most) [mode, most] = [minutes, count];
  }
  const rank = (wanted: number) => {
    let seen = 0;
    return sorted.find(([, count]) => (seen += count) > wanted)![0];
  };
  const median = (rank(Math.floor((n - 1) / 2)) + rank(Math.floor(n / 2))) / 2;
  return { median, mean: sum / n, min: sorted[0][0], max: sorted.at(-1)![0], mode };
}

/** The figures of a list of durations; nothing without any. */
export function durationStats(values: readonly number[]): Durations | undefined {
  const durations: DurationTally = new Map();
  for (const value of values) tally(durations, value);
  return tallyStats(durations);
}
