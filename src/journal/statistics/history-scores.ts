import { candlestickEvidence } from '../../chart/detectors/candlestick-patterns';
import type { Bar } from '../../market-time/types';
import { weightedBias } from '../analysis/bias-score';
import { defaultBiasWeights } from '../analysis/bias-weights';
import { historyAnalysis } from '../analysis/history-analysis';
import { technicalVotes } from '../analysis/technical-votes';
import { bandSideOf } from '../readings/extremes';
import { recentContext } from '../readings/recent-context';
import { applyRegimeBias, priceVolumeRegime, type RegimeBias } from '../readings/regime';
import type { ReversalContext } from '../readings/reversal-context';
import { marketSetups } from '../readings/setups';
import { trendLineAnalysis } from '../readings/trend-lines';
import { candleSequenceForFrame, fibonacciForFrame, swingBreaksForFrame } from '../readings/unit-readers';
import type { JournalSettings } from '../types';

/** The technical bias of a unit as its closed bars give it, with what they say of the trend before. */
export interface HistoryScore extends RegimeBias {
  /** Whatever its kind; only an active reversal weighs. */
  shortReversal?: ReversalContext;
}

/** Reads a unit at a price and a time; without a time at the last closed bar. */
export type ReadHistoryScore = (key: string, price: number, time?: number) => HistoryScore;

/**
 * Analyses the closed bars of a unit once and tells its bias at any price and time, as the journal would have read it
 * without a forming bar. Workers call it, too.
 */
export function commentaryScoresForHistory(
  closed: readonly Bar[],
  settings: JournalSettings = defaultBiasWeights,
): ReadHistoryScore {
  const { tickSize, technical } = settings;
  const analysis = historyAnalysis(closed, closed, tickSize, true);
  const source = { closed };
  const last = closed[closed.length - 1];
  return (key, price, time) => {
    const setups = marketSetups(analysis.setupHistory, undefined, price);
    const votes = technicalVotes(
      analysis,
      setups,
      { oscillator: analysis.closedRsi, bandSide: bandSideOf(analysis.closedBands, price) },
      trendLineAnalysis(analysis.trendAnchors, price, time ?? last?.time),
      closed,
      price,
      candlestickEvidence(analysis.candlesticks, price),
      candleSequenceForFrame(key, source, time, tickSize),
      fibonacciForFrame(key, source, time, tickSize, analysis),
      swingBreaksForFrame(key, source, time, tickSize, false),
    );
    const regime = priceVolumeRegime(key, source, price, { time, tickSize });
    return {
      ...applyRegimeBias(weightedBias(votes, technical), regime),
      shortReversal: recentContext(key, closed, settings, setups, time, price),
    };
  };
}
