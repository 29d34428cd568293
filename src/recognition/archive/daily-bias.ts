import type { ArchiveDailyBar, Direction } from './types';

/** Closed days that a daily classification sees. */
export const dailyBiasLookback = 80;

const noDirection = 2;

/** Which way the journal leaned at the end of each day of the archive. */
export interface DailyBiasIndex {
  ends: Float64Array;
  /** -1, 0 or 1; 2 where the journal had no opinion. */
  directions: Int8Array;
}

/** The journal's classifier: from closed days and the trader's weights to a reading at a price and a time. */
export type ReadDailyScores = (
  closed: readonly ArchiveDailyBar[],
  settings: object,
) => (key: string, price: number, time: number) => { direction?: number } | undefined;

/** Asks the journal for its opinion at the end of each day, each time with the days up to that one only. */
export async function indexDailyBias(
  bars: readonly ArchiveDailyBar[],
  settings: object,
  readScores: ReadDailyScores,
  { pause, progress }: { pause: () => Promise<void>; progress: (done: number) => void },
): Promise<DailyBiasIndex> {
  const count = Math.max(0, bars.length - dailyBiasLookback + 1);
  const ends = new Float64Array(count);
  const directions = new Int8Array(count);
  for (let day = dailyBiasLookback; day <= bars.length; day++) {
    const { c, endTime } = bars[day - 1];
    const direction = readScores(bars.slice(day - dailyBiasLookback, day), settings)(
      '1d',
      c,
      endTime,
    )?.direction;
    const place = day - dailyBiasLookback;
    ends[place] = endTime;
    directions[place] = direction === -1 || direction === 0 || direction === 1 ? direction : noDirection;
    if (day % 32) continue;
    progress(day / bars.length);
    await pause();
  }
  return { ends, directions };
}

/** Which way the journal leaned after the last day that had ended by a time. */
export function dailyBiasAt({ ends, directions }: DailyBiasIndex, time: number): Direction | undefined {
  let low = 0;
  let high = ends.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (ends[middle] <= time) low = middle + 1;
    else high = middle;
  }
  const direction = directions[low - 1];
  return direction === undefined || direction === noDirection ? undefined : (direction as Direction);
}
