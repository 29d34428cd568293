import type { TickScanOptions } from '../../replay/data/ticks/scan-contracts';
import type { TickZone } from '../../replay/data/ticks/types';
import type { BacktestConfig, BacktestTrade } from '../run/types';
import type { PackedBars } from '../sources/columns';
import type { ExpiryFiles } from '../sources/expiry-merge';
import type { KeptVerdicts } from './kept-verdicts';

interface TickFiles {
  files: File[];
  zone: TickZone;
  options: TickScanOptions;
}

/** The one piece of work of a thread. */
export type BacktestJob =
  | { type: 'minutes'; file: File; start: number; end: number }
  | ({ type: 'ticks'; start: number; end: number } & TickFiles)
  | ({ type: 'period'; source: string } & TickFiles)
  | { type: 'expiry'; packed: PackedBars; files: ExpiryFiles }
  | { type: 'run'; packed: PackedBars; config: BacktestConfig; kept?: KeptVerdicts };

/** What a job gives: columns, trades and the small rest, each of which travels in its own way. */
export interface JobOutcome<Rest = unknown> {
  packed?: PackedBars;
  trades?: BacktestTrade[];
  /** What the next run over the same bars needn't read again. */
  kept?: KeptVerdicts;
  rest?: Rest;
}

/** What the thread says: how far it is and some of the trades, then the end of the outcome or a French text. */
export type BacktestReply =
  | { progress: number | string }
  | { trades: BacktestTrade[] }
  | { done: Omit<JobOutcome, 'trades'> }
  | { failure: string };

/** The memory that moves to the other thread with some columns. */
export const buffersOf = (packed?: PackedBars): ArrayBuffer[] =>
  packed?.chunks.map(({ buffer }) => buffer) ?? [];
