import type { Contract } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import type { ArchiveClient } from '../../recognition/archive/client';
import { closedBiasHistory } from '../statistics/closed-history';
import { tradeIdeaOutcomes } from '../statistics/idea-outcomes';
import type { OutcomeSample } from '../statistics/types';
import type { JournalSource } from '../types';
import { journalTradeStatisticsFrame } from './durations';
import type { ReadTradeStudy, TradeIdea, TradeLevelProjection } from './types';

/** Cases since 2024 judge what the older ones have set. */
export const calibrationSplit = Date.UTC(2024, 0, 1);

/** Asks the archive of minutes how past trades like an idea ended. */
export type RequestHistory = ArchiveClient['historicalPot'];

/** Where past trades can be counted. Without an archive only the loaded bars tell. */
export interface TradeHistory {
  sourceFor(key: string): JournalSource | undefined;
  readStudy: ReadTradeStudy;
  requestHistory?: RequestHistory;
  contract?: Contract;
  asOf: number;
}

/** A question to the archive: the present price, and the bars that tell in which situation the market is. */
export interface ArchiveQuestion extends Pick<TradeHistory, 'requestHistory' | 'contract' | 'asOf'> {
  price: number;
  bars: readonly Bar[];
  /** Length of a bar in minutes. */
  frame: number;
}

/** What the archive tells of an idea. It doesn't know trades over several days. */
export function archivedTrades(
  idea: TradeIdea,
  { requestHistory, asOf, ...question }: ArchiveQuestion,
): { sample?: OutcomeSample; pending: boolean } {
  if (idea.completeGlobexSessions || !requestHistory) return { pending: false };
  const { sample, pending } = requestHistory(idea, {
    ...question,
    time: asOf,
    validationSplit: calibrationSplit,
  });
  return { sample, pending: pending === true };
}

/** How past trades like an idea ended, in the archive or else in the bars that are loaded. */
export function pastTrades(
  idea: TradeIdea,
  price: number,
  minutes: number,
  history: TradeHistory,
  projection?: TradeLevelProjection,
): { sample?: OutcomeSample; pending: boolean } {
  const { key, minutes: frame } = journalTradeStatisticsFrame(minutes);
  const source = history.sourceFor(key);
  const known = projection?.ready && projection.frame === key ? projection.bars : undefined;
  const bars = known ?? (source ? closedBiasHistory(source) : []);
  const { requestHistory, contract, asOf } = history;
  const archived = archivedTrades(idea, { requestHistory, contract, asOf, price, bars, frame });
  if (archived.sample) return archived;
  const study = history.readStudy(key, bars, Math.ceil(idea.durationMs / (frame * 60_000)));
  const sample = tradeIdeaOutcomes(study, price, idea);
  return { sample, pending: archived.pending || study.pending };
}
