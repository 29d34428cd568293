/*
 * Reduces the readings of one unit to a vote per technical factor at a reference price: the sign
 * gives the side, 0 is neutral and undefined means there is nothing to vote on. Small helpers each
 * turn one kind of reading into a side, and the exported collector joins them with the votes
 * computed by the readings modules. The collector derives a tolerance band from the unit's range
 * and shares it between the alignments of averages and the gap votes.
 */
import { type CandlestickPattern, candlestickEvidence } from '../../chart/detectors/candlestick-patterns';
import { rsiDivergenceVote } from '../../market-time/structure/rsi-divergence';
import type { Bar } from '../../market-time/types';
import { compare } from '../measures';
import type { CandleSequence } from '../readings/candle-sequence';
import { recentCandleVote } from '../readings/candle-votes';
import { averageAlignment, directionalVotes } from '../readings/directional-votes';
import type { ExtremesReading } from '../readings/extremes';
import { structureFailureVote } from '../readings/failed-extremes';
import type { FibonacciContext } from '../readings/fibonacci-retracement';
import { rangeReentryStructureVote, sameReentryBreach } from '../readings/range-reentries';
import { type GapZone, type SetupReading, soleZoneAt } from '../readings/setups';
import { type SwingBreakAssessment, swingBreakStructureVote } from '../readings/swing-breaks';
import type { TrendLineReading } from '../readings/trend-lines';
import type { HistoryAnalysis, TechnicalVotes } from '../types';

/**
 * A missing mark passes through as undefined, so the factor has no vote instead of a neutral 0.
 */
const sideOf = (mark: { bullish: boolean } | undefined) => mark && (mark.bullish ? 1 : -1);

/** The swings' vote after failed swings, broken ones and false breakouts. */
function structureVote(
  base: number | undefined,
  analysis: HistoryAnalysis,
  reference: number,
  { closed, closedReentries }: SwingBreakAssessment,
): number | undefined {
  // Each step takes the vote of the one before as its base: failed swings first, then breaks, then
  // false breakouts.
  const afterFailures = structureFailureVote(base, analysis.structureFailures, reference);
  const aligned = closedReentries.filter(({ alignment }) => alignment === 'aligned');
  // The breach of a false breakout is no break of its own.
  const breaks = closed.filter(signal => !aligned.some(reentry => sameReentryBreach(signal, reentry)));
  // All closed reentries go in here, not just the aligned ones that took their breach out of the
  // breaks.
  return rangeReentryStructureVote(swingBreakStructureVote(afterFailures, breaks), closedReentries);
}

function trendLineVote(reading: TrendLineReading | undefined): number | undefined {
  if (!reading) return undefined;
  // A price already outside the lines decides by itself; their slopes count only while this is 0
  // or absent.
  if (reading.outside) return reading.outside;
  // A single line is compared with itself and so gives its own direction; two lines that disagree
  // give no vote. The reading must hold at least one line, as `first` is read unchecked.
  const [first, second = first] = reading.lines;
  return first.direction === second.direction ? first.direction : undefined;
}

/** The side of the first chart figure that broke out on the last three bars. */
function patternVote({ patterns }: HistoryAnalysis, closed: readonly Bar[]): number | undefined {
  // With 10 closed bars this is the time of index 7, with 2 bars that of index 0. Without bars it
  // is undefined, the comparison below fails and no figure votes.
  const since = closed[Math.max(0, closed.length - 3)]?.time;
  return patterns.find(({ direction, time, anchorTime }) => direction && (time ?? anchorTime) >= since)
    ?.direction;
}

function gapVote(gap: GapZone | undefined, reference: number, band: number): number | undefined {
  // The band widens the zone on both sides, edges included: a gap from 100 to 104 with a band of 2
  // votes from 98 to 106.
  return gap && reference >= gap.low - band && reference <= gap.high + band ? sideOf(gap) : undefined;
}

function candlestickVote([first, ...others]: readonly CandlestickPattern[]): number | undefined {
  if (!first) return undefined;
  // Only a pattern of the same age and length can contradict the first one; an older or longer one
  // with another direction leaves its vote alone.
  const isContradicted = others.some(
    ({ age, length, direction }) =>
      age === first.age && length === first.length && direction !== first.direction,
  );
  return isContradicted ? 0 : first.direction;
}

/** The side of an RSI by itself. */
export const rsiVote = (oscillator: number): number => compare(oscillator - 50, 5);

function strengthVote(
  { rsiDivergences }: HistoryAnalysis,
  { oscillator }: Pick<ExtremesReading, 'oscillator'>,
): number | undefined {
  // A divergence goes before the level of the RSI, which is read only when there is no divergence
  // vote.
  return rsiDivergenceVote(rsiDivergences) ?? (oscillator === null ? undefined : rsiVote(oscillator));
}

/** The vote of every technical factor of a unit at a price. `extremes` are those of the closed bars. */
export function technicalVotes(
  analysis: HistoryAnalysis,
  setups: SetupReading,
  extremes: Pick<ExtremesReading, 'oscillator' | 'bandSide'>,
  trendLines: TrendLineReading | undefined,
  closed: readonly Bar[],
  reference: number,
  evidence: readonly CandlestickPattern[] = candlestickEvidence(analysis.candlesticks, reference),
  sequence?: CandleSequence,
  fibonacci?: FibonacciContext,
  swingBreaks?: SwingBreakAssessment,
): TechnicalVotes {
  const { range, smas, emas } = analysis;
  // A range of 30 gives a band of 3; without a range the band is 0 and a gap must hold the price
  // itself.
  const band = (range ?? 0) / 10;
  const sma = (length: number) =>
    smas.find(average => average.length === length && average.field === 'c')?.price;
  const alignment = (read: (length: number) => number | undefined) =>
    averageAlignment(reference, read(10), read(20), read(50), band);
  const directional = directionalVotes(analysis.regression, analysis.structure, range, alignment(sma));
  const { structure, orderBlocks, breakout, fvg, ifvg, structureVote: setup } = setups;
  // The spread has to come first: `structure` below replaces the raw swing vote that it brings in.
  return {
    ...directional,
    structure: swingBreaks
      ? structureVote(directional.structure, analysis, reference, swingBreaks)
      : structureFailureVote(directional.structure, analysis.structureFailures, reference),
    ema: alignment(length => emas.get(length)),
    trendLines: trendLineVote(trendLines),
    bos: sideOf(structure.BOS),
    choch: sideOf(structure.CHoCH),
    sweep: sideOf(structure['Liquidity Sweeps']),
    orderBlock: sideOf(soleZoneAt(orderBlocks, reference)),
    retest: breakout?.retestIndex === undefined ? undefined : breakout.direction,
    pattern: patternVote(analysis, closed),
    fvg: gapVote(fvg, reference, band),
    ifvg: gapVote(ifvg, reference, band),
    rsi: strengthVote(analysis, extremes),
    bollinger: extremes.bandSide,
    candle: recentCandleVote(closed, range, sequence && { sequence }),
    setup,
    candlestick: candlestickVote(evidence),
    fibonacci: fibonacci?.vote,
  };
}
