import type { Bar } from '../../market-time/types';
import { type AnalysisOptions, analyzeCommentaryFrame } from '../analysis/analyze-frame';
import { historyAnalysis } from '../analysis/history-analysis';
import type { HistoryAnalysis, JournalRow, JournalSettings, JournalSource } from '../types';

/** Reads a unit with the trader's weights. Units whose bars haven't changed cost little the second time. */
export type AnalyzeUnit = (
  key: string,
  source: JournalSource,
  price: number | undefined,
  options?: Omit<AnalysisOptions, 'biasSettings'>,
) => JournalRow;

interface KnownHistory {
  count: number;
  revision?: number;
  forming: boolean;
  tickSize?: number;
  analysis: HistoryAnalysis;
}

/** The reader of units. What it learns of closed bars hangs on their list and is forgotten with it. */
export function createUnitAnalysis(settings: () => JournalSettings): AnalyzeUnit {
  const known = new WeakMap<readonly Bar[], KnownHistory>();

  function readHistory(source: JournalSource, tickSize: number | undefined): HistoryAnalysis {
    const { closed, revision } = source;
    const forming = source.current !== undefined;
    const count = closed.length;
    const before = known.get(closed);
    if (
      before?.count === count &&
      before.revision === revision &&
      before.forming === forming &&
      before.tickSize === tickSize
    )
      return before.analysis;
    const analysis = historyAnalysis(forming ? closed : closed.slice(0, -1), closed, tickSize);
    known.set(closed, { count, revision, forming, tickSize, analysis });
    return analysis;
  }

  return (key, source, price, options = {}) => {
    const isWhole = source.closed.length > 0 && !source.incomplete && !source.rollingWindow?.partial;
    const history = isWhole ? readHistory(source, options.tickSize) : undefined;
    return analyzeCommentaryFrame(key, source, price, history, { ...options, biasSettings: settings() });
  };
}
