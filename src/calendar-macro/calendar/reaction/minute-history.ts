import type { StatisticsRecord } from '../../../statistics/history/record';
import { readStatisticsMinutes } from '../../../statistics/minutes/history-minutes';
import { localMinuteReader, type SessionMinuteVisitor } from '../../../statistics/minutes/session-minutes';
import { readMinuteArchive } from '../../../statistics/minutes/yearly-archive';

/** Where the one-minute candles around releases come from. */
export type BarSource = 'archive' | 'chart' | 'file';

/** The histories that the trader has given: "nq" asks for his NQ archive, else the newest one is meant. */
export type HistoryReader = (options?: { source?: string }) => Promise<StatisticsRecord | undefined>;

/** Name of the years of minutes that come with the system. */
export const builtInName = 'NQ historique intégré';

/** How a history is read. */
export interface MinuteRequest {
  signal: AbortSignal;
  /** Hears how far a file has been read. */
  progress(percent: number): void;
  visit: SessionMinuteVisitor;
}

/** Reads the minutes of the trader's own history. */
export function readSavedMinutes(
  record: StatisticsRecord,
  { signal, progress, visit }: MinuteRequest,
): Promise<unknown> {
  return readStatisticsMinutes(record, progress, signal, localMinuteReader(visit));
}

/** Reads the built-in years that two trading dates lie in. */
export function readBuiltInMinutes(
  first: string,
  last: string,
  { signal, visit }: Pick<MinuteRequest, 'signal' | 'visit'>,
): Promise<void> {
  return readMinuteArchive(first, last, visit, signal, () => {});
}
