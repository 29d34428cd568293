import type { RunOptions } from '../run/types';

/** What the bias may have against an entry. */
export type BiasObjection = 'opposite' | 'selection' | 'unavailable';

const verdicts = [undefined, 'free', 'opposite', 'selection', 'unavailable'] as const;

/** An answer of the bias as a number; 0 is left to what nobody asked. */
export const verdictCode = (objection: BiasObjection | undefined): number =>
  verdicts.indexOf(objection ?? 'free');

/** The answer behind a number. */
export const verdictOf = (code: number): (typeof verdicts)[number] => verdicts[code];

/**
 * What the bias says at the source bars of a test, by their position. It depends on the bars before alone, not on the
 * trades: several threads can read it, and the next run with other stops or targets needs no new reading.
 */
export interface BiasVerdicts {
  /** For entries by bias: what it says where a unit has closed another bar. */
  signals: Uint8Array<ArrayBuffer>;
  /** What it had against the entries that were considered so far. */
  entries: Uint8Array<ArrayBuffer>;
}

/** The positions of some source bars. */
export interface BarRange {
  from: number;
  to: number;
  /** It begins a test: its first bar is read whatever stood before. */
  isFirst?: boolean;
}

/** Reads the signals of a range; the result begins at its first bar. */
export type ReadSignals = (range: BarRange, options: RunOptions) => Promise<Uint8Array<ArrayBuffer>>;
