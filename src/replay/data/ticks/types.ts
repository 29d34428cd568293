import type { TickIndex } from './tick-index';

/** How the stamps of a file are read: as New York time, as UTC−5 all year, or as UTC. */
export const tickZones = ['NY', 'EST', 'UTC'] as const;

/** One of these readings. */
export type TickZone = (typeof tickZones)[number];

/** The seconds of a first and a last trade. */
export interface TradeRange {
  first: number;
  last: number;
}

/** What a file covers in one zone; without a trade, from +∞ to −∞. */
export interface TickCoverage extends TradeRange {
  chronological: boolean;
  /** It ends in the middle of a line. */
  cut?: boolean;
  /** Its minutes were noted, too. */
  indexed?: true;
}

/** A file with what is known of it in the zone in which it is read. */
export interface TickSource {
  file: File;
  coverage?: TickCoverage;
  index?: TickIndex;
}

/** Tells which file of how many is being read, counted from 1, and how far. */
export type TickProgress = (index: number, total: number, name: string, percent: number) => void;

/** How files are read, and who follows the reading. */
export interface TickReading {
  zone: TickZone;
  signal?: AbortSignal;
  progress?: TickProgress;
}
