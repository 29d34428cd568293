/*
 * Turns one unit's bars, a price and a time into the finished row of the journal. A unit that
 * can't be read leaves early with a bare row; otherwise the study of the closed bars comes first,
 * the readings that depend on the price follow, and their votes are gathered before `judge` weighs
 * them into a trend. Those votes stay in the row as `biasVotes`, so that `judgeAgain` can weigh
 * them anew without reading the bars again. The forming bar reaches the two halves separately: the
 * readings get `signals`, which may lack it, while `judge` gets the full source.
 */
import { candlestickEvidence } from '../../chart/detectors/candlestick-patterns';
import { minimumPatternBars } from '../../chart/detectors/chart-pattern-analysis';
import { fibonacci, fibonacciPrice } from '../../market-time/levels/fibonacci';
import type { Bar } from '../../market-time/types';
import { journalPercentNumber } from '../formats';
import { averageCrossingsForFrame } from '../readings/average-crossings';
import { candleAgainstTrend } from '../readings/candle-trend';
import { directionalVotes } from '../readings/directional-votes';
import { bandSideOf, frameExtremes } from '../readings/extremes';
import { activeFailedExtremes } from '../readings/failed-extremes';
import { commentaryPriceLevels } from '../readings/price-levels';
import { recentContext } from '../readings/recent-context';
import { applyRegimeBias, priceVolumeRegime } from '../readings/regime';
import { marketSetups } from '../readings/setups';
import { trendLineAnalysis } from '../readings/trend-lines';
import { candleSequenceForFrame, fibonacciForFrame, swingBreaksForFrame } from '../readings/unit-readers';
import type {
  HistoryAnalysis,
  JournalLevel,
  JournalRow,
  JournalSettings,
  JournalSource,
  SessionVwapReading,
  TechnicalVotes,
  VoteStrength,
} from '../types';
import { frameName } from '../units';
import { directionLabel } from '../words';
import { weightedBias } from './bias-score';
import { defaultBiasWeights } from './bias-weights';
import { candleWeightedBias } from './candle-pressure';
import type { FormingCandleOptions } from './forming-candle-vote';
import { averageBars, historyAnalysis } from './history-analysis';
import { technicalVotes } from './technical-votes';

/**
 * The inherited options pass through `judge` to the vote of the forming candle.
 */
export interface AnalysisOptions extends FormingCandleOptions {
  /**
   * Reaches the study of the closed bars only when the caller passes no analysis; an analysis
   * passed in must already be made with the same tick size.
   */
  tickSize?: number;
  biasSettings?: JournalSettings;
  /** Whether the forming bar may vote and cross averages. */
  includeProvisional?: boolean;
  /**
   * Votes only while the weight of `vwap` is above zero.
   */
  sessionVwap?: SessionVwapReading;
}

const tooShort = 'Historique insuffisant';
/**
 * Below this count the row says that divergences are not ready, which tells "none found" from "too
 * few bars": 19 closed bars give false, 20 give true.
 */
const rsiDivergenceBars = 20;
/** Minutes of a sliding window that no pause of the market has cut. */
const wholeWindow = 240;

/** The row of a unit that can't be read yet. */
function unreadRow(key: string, source: JournalSource): JournalRow | undefined {
  const { closed, current, rollingWindow } = source;
  const row = { key, label: frameName(key), levels: [] };
  // This test comes before the general one, so that a rolling window without usable data keeps its
  // window and its bars in the row. Neither kind of unread row has `biasVotes`, and `judgeAgain`
  // returns both untouched.
  if (rollingWindow && (!current || rollingWindow.partial))
    return {
      ...row,
      rollingWindow,
      partial: true,
      averageSource: { closed, current },
      trend: current ? 'Données partielles' : 'Données récentes en attente',
    };
  // One bar is enough, forming or closed. Past this point the caller can count on a bar to judge,
  // though the bars before it may be none.
  return source.incomplete || !(current ?? closed.length) ? { ...row, trend: tooShort } : undefined;
}

/**
 * Built once, in the order of `fibonacci`, because the labels are later found by index. A ratio of
 * 0.5 hands 50 to the formatter.
 */
const retracementLabels = fibonacci.map(ratio => `Fibo ${journalPercentNumber(100 * ratio)} %`);

/** The retracements of the bar, then the simple averages. */
function levelsOf(key: string, frame: string, bar: Bar, { smas }: HistoryAnalysis): JournalLevel[] {
  const levels: JournalLevel[] = [];
  fibonacci.forEach((ratio, index) => {
    // A ratio without a price is skipped, but the index still counts it, so the labels after it
    // don't shift.
    const price = fibonacciPrice(bar, ratio);
    if (price !== undefined)
      levels.push({ price, label: retracementLabels[index], family: 'Fibo', key, frame });
  });
  for (const { price, label, family } of smas) levels.push({ price, label, family, key, frame });
  return levels;
}

function trendText(direction: number | undefined, strength: VoteStrength): string {
  // Undefined and 0 differ: the first means too few votes to decide, the second a decided range.
  if (direction === undefined) return tooShort;
  return direction ? `${directionLabel(direction)} · ${strength}` : 'Range';
}

/** What the votes of a unit make of it, with its forming candle when that may vote. */
function judge(
  key: string,
  source: JournalSource,
  { range, regimeShift }: Pick<JournalRow, 'range' | 'regimeShift'>,
  votes: TechnicalVotes,
  { biasSettings = defaultBiasWeights, includeProvisional = true, ...options }: AnalysisOptions,
): Pick<JournalRow, 'trend' | 'direction' | 'strength' | 'rawDirection' | 'biasVotes' | 'candlePressure'> {
  const { technical } = biasSettings;
  // With the forming candle, its vote is blended into the closed `candle` vote before weighing;
  // without it, the votes are weighed as they are.
  const { bias, candlePressure } = includeProvisional
    ? candleWeightedBias(key, source, range, votes, technical, options)
    : { bias: weightedBias(votes, technical), candlePressure: undefined };
  // The regime comes after the weighing, so it acts on the finished bias and not as one more vote.
  const { direction, strength, rawDirection } = applyRegimeBias(bias, regimeShift);
  return {
    trend: trendText(direction, strength),
    direction,
    strength,
    rawDirection,
    biasVotes: candlePressure ? { ...votes, candle: candlePressure.combined } : votes,
    candlePressure,
  };
}

/** A row whose forming candle had no vote, read again with other rules for that candle: the rest stays as it is. */
export function judgeAgain(row: JournalRow, source: JournalSource, options: AnalysisOptions): JournalRow {
  // The stored `candle` vote is already the blend if a forming candle voted, and a second pass
  // would blend it twice: closed 0.2 and live 1 at a share of 0.5 give 0.6, then 0.8. The options
  // must be complete, since those of the first reading are not kept in the row.
  return row.biasVotes ? { ...row, ...judge(row.key, source, row, row.biasVotes, options) } : row;
}

/**
 * Reads one unit of the journal at a price and a time. Callers that read it again and again pass the analysis of its
 * closed bars, which costs far more than the rest.
 */
export function analyzeCommentaryFrame(
  key: string,
  source: JournalSource,
  price: number | undefined,
  analysis?: HistoryAnalysis,
  options: AnalysisOptions = {},
): JournalRow {
  const unread = unreadRow(key, source);
  if (unread) return unread;
  const { closed, current, rollingWindow } = source;
  const { time, tickSize, includeProvisional = true, sessionVwap } = options;
  const biasSettings: JournalSettings = options.biasSettings ?? defaultBiasWeights;
  const { technical } = biasSettings;
  const bar = current ?? closed[closed.length - 1];
  // Without a forming bar the last closed one is judged, and it must not count in the averages it
  // is measured against. So 50 closed bars alone leave 49 before it, one too few for a range
  // ratio.
  const prior = current ? closed : closed.slice(0, -1);
  // A ready analysis is taken unchecked; it must come from this same split of prior and closed
  // bars.
  const history = analysis ?? historyAnalysis(prior, closed, tickSize);
  const { range, volume: usualVolume, baseline, structure, regression } = history;
  const label = frameName(key);
  // A missing or non-finite price falls back to the close of the bar, and a rolling window uses
  // its own close even when a price is given.
  const reference = Number.isFinite(price) && !rollingWindow ? price! : bar.c;

  // A window that the daily pause has cut is no bar like those before it.
  const isCut = rollingWindow !== undefined && (bar.partial || rollingWindow.expectedMinutes < wholeWindow);
  // For a cut window the readings see closed bars only. A window of 180 expected minutes is cut;
  // one of 240 is not, unless its bar is partial.
  const signals: JournalSource = isCut ? { ...source, current: undefined } : source;
  const setups = marketSetups(history.setupHistory, signals.current, reference);
  const trendLines = trendLineAnalysis(
    history.trendAnchors,
    reference,
    time ?? bar.time,
    tickSize,
    current?.time,
  );
  const evidence = candlestickEvidence(history.candlesticks, reference);
  const candleSequence = candleSequenceForFrame(key, signals, time, tickSize);
  const fibonacciContext = fibonacciForFrame(key, signals, time, tickSize, history);
  const swingBreaks = swingBreaksForFrame(key, signals, time, tickSize, includeProvisional);

  // The oscillator and the bands come from closed bars, so within a bar only the reference price
  // moves against them.
  const votes = technicalVotes(
    history,
    setups,
    { oscillator: history.closedRsi, bandSide: bandSideOf(history.closedBands, reference) },
    trendLines,
    closed,
    reference,
    evidence,
    candleSequence,
    fibonacciContext,
    swingBreaks,
  );
  // Must precede `judge`, which weighs the votes and stores them. The row shows the session VWAP
  // only if this vote is defined.
  if (sessionVwap && technical.vwap > 0) votes.vwap = sessionVwap.direction;
  const regimeShift = priceVolumeRegime(key, signals, reference, { time, tickSize });

  const recent = recentContext(key, closed, biasSettings, setups, time, reference);
  // Same reading with the forming bar added. It stays apart from `recent`, because only the closed
  // reading can become the `shortReversal` that raises a unit's weight in a horizon.
  const formingReversal =
    signals.current && recentContext(key, closed, biasSettings, setups, time, reference, signals.current);
  // The trend that the candle is compared with. A direction of 0 from a recent context is an
  // answer and stops the search; only an undefined one passes on to the weighed votes.
  const previousTrend =
    recent?.direction ??
    formingReversal?.direction ??
    weightedBias(directionalVotes(regression, structure, range, votes.sma), technical).direction;

  // A missing or negative volume becomes undefined, while a volume of zero is kept.
  const volume = bar.v! >= 0 ? bar.v : undefined;
  // A cut window gets no ratio, as its short bar would look small beside whole ones. A usual value
  // of zero or none gives undefined instead of a division by zero; a range of 6 against a usual 3
  // gives 2.
  const ratioTo = (value: number | undefined, usual: number | undefined) =>
    !isCut && usual! > 0 && value !== undefined ? value / usual! : undefined;
  // Both show unless switched off. The switches only blank the fields of the row; the analysis of
  // the closed bars is the same either way.
  const { elliott = true, squeeze = true } = biasSettings.waveIndicators ?? {};
  // The range ratio needs a full baseline of `averageBars` bars. The volume ratio needs no such
  // test here, because the usual volume is itself undefined below that count.
  return {
    key,
    label,
    bar,
    ...judge(key, source, { range, regimeShift }, votes, options),
    regimeShift,
    smaVote: votes.sma,
    reference,
    range,
    rangeBounds: history.rangeBounds,
    baseline,
    regression,
    structure,
    levels: levelsOf(key, label, bar, history),
    averageSource: { closed, current },
    averageCrossings: averageCrossingsForFrame(key, signals, history, time, includeProvisional),
    sessionVwap: votes.vwap === undefined ? undefined : sessionVwap,
    structureFailures: activeFailedExtremes(history.structureFailures, reference),
    swingBreaks: swingBreaks.signals,
    rangeReentries: swingBreaks.reentries,
    candleSequence,
    fibonacciContext,
    recentContext: recent,
    shortReversal: recent?.active ? recent : undefined,
    formingReversal,
    trendLines,
    priceLevels: commentaryPriceLevels(history.channel, history.testedLevels, reference, time),
    patterns: history.patterns,
    patternHistoryReady: closed.length >= minimumPatternBars,
    candlestickSignals: evidence,
    candlesticks: history.candlesticks,
    elliott: elliott ? history.elliott : undefined,
    squeeze: squeeze ? history.squeeze : undefined,
    setups,
    rsiDivergences: history.rsiDivergences,
    rsiDivergenceReady: closed.length >= rsiDivergenceBars,
    extremes: frameExtremes(
      closed,
      signals.current,
      rollingWindow ? reference : price,
      history.smas,
      history.emas,
      history.previousRsiSide,
    ),
    candle: candleAgainstTrend(prior, bar, current ? reference : bar.c, previousTrend, current !== undefined),
    volume,
    rangeRatio: baseline === averageBars ? ratioTo(bar.h - bar.l, range) : undefined,
    volumeRatio: ratioTo(volume, usualVolume),
    rollingWindow,
  };
}
