import { type Bucket, type BySide, emptySides, type PeriodSide, sideOf } from '../selection/selection';

/** The contracts of a run of candles, and how many candles those are. */
export interface Traded {
  open: number;
  close: number;
  volume: number;
  minutes: number;
}

/** The volumes of the periods of one bucket and side. */
export interface VolumeTally {
  count: number;
  volume: number;
  min: number;
  max: number;
}

/** A number of periods for each side. */
export type SideCounts = Record<PeriodSide, number>;

/** The volumes of the counted periods. */
export interface VolumeHistoryResult {
  bySide: BySide<VolumeTally>;
  overall: SideCounts;
  /** By the number of digits of the volume; 0 for less than one contract. */
  distribution: Map<number, SideCounts>;
  /** The five most active periods, the largest first. */
  largest: { label: string; side: PeriodSide; volume: number }[];
  first: string;
  last: string;
  total: number;
  /** Contracts and number of the counted candles: each once, however many windows hold it. */
  minuteVolume: number;
  minutes: number;
  /** Candles without a usable volume. */
  missing: number;
}

const noCounts = (): SideCounts => ({ bull: 0, bear: 0, neutral: 0 });
const keptLargest = 5;

/** A result before its first period. */
export const emptyVolumeResult = (): VolumeHistoryResult => ({
  bySide: emptySides(),
  overall: noCounts(),
  distribution: new Map(),
  largest: [],
  first: '',
  last: '',
  total: 0,
  minuteVolume: 0,
  minutes: 0,
  missing: 0,
});

/** Adds candles to those that the result rests on. */
export function countCandles(result: VolumeHistoryResult, { volume, minutes }: Traded): void {
  result.minuteVolume += volume;
  result.minutes += minutes;
}

/** Adds a period that runs from one trading date to another. Its label is only made for the most active. */
export function countPeriod(
  result: VolumeHistoryResult,
  bucket: Bucket,
  { open, close, volume }: Omit<Traded, 'minutes'>,
  first: string,
  last: string,
  label: () => string,
): void {
  const side = sideOf(open, close);
  let tally = result.bySide[side].get(bucket);
  if (!tally) result.bySide[side].set(bucket, (tally = { count: 0, volume: 0, min: Infinity, max: 0 }));
  tally.count++;
  tally.volume += volume;
  tally.min = Math.min(tally.min, volume);
  tally.max = Math.max(tally.max, volume);

  const band = volume < 1 ? 0 : Math.floor(Math.log10(volume)) + 1;
  if (!result.distribution.has(band)) result.distribution.set(band, noCounts());
  result.distribution.get(band)![side]++;
  result.overall[side]++;
  result.total++;
  if (!result.first || first < result.first) result.first = first;
  if (last > result.last) result.last = last;

  const { largest } = result;
  if (largest.length === keptLargest && volume <= largest[keptLargest - 1].volume) return;
  largest.push({ label: label(), side, volume });
  largest.sort((a, b) => b.volume - a.volume).splice(keptLargest);
}
