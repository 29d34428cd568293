import type { CueAverage, VisualCue } from '../types';
import type { VoicePart } from './types';

/** The technical factor with which each kind of argument votes. */
const factorsByKind = new Map([
  ['structure', 'structure'],
  ['regression', 'regression'],
  ['averages', 'sma'],
  ['SMA', 'sma'],
  ['EMA', 'ema'],
  ['trendLines', 'trendLines'],
  ['trends', 'trendLines'],
  ['BOS', 'bos'],
  ['CHoCH', 'choch'],
  ['Liquidity Sweeps', 'sweep'],
  ['retest', 'retest'],
  ['FVG', 'fvg'],
  ['IFVG', 'ifvg'],
  ['fibonacci', 'fibonacci'],
  ['rsi', 'rsi'],
  ['candle', 'candle'],
  ['candle-sequence', 'candle'],
  ['candlestick', 'candlestick'],
  ['pattern', 'pattern'],
  ['bollinger', 'bollinger'],
  ['orderBlock', 'orderBlock'],
]);

/** The technical factors of an argument by its kind or key; none where it votes with no factor. */
export function argumentFactors(kind: string | undefined): readonly string[] {
  const factor = factorsByKind.get(kind ?? '');
  return factor ? [factor] : [];
}

/** Live keys of parts that sum up or tell what to do: they are no argument of their own. */
const unrankedKeys = new Set([
  'voiceSessionBias',
  'setup-qualification',
  'selected-trend',
  'recognition-conclusion',
  'future-outlook',
  'voiceSession',
  'voiceOrderBlock',
  'trade-call',
  'conclusion',
  'voiceRegime',
  'voicePositionContext',
  'voiceLevelAnalysis',
  'voiceFastAverageEntry',
]);

const factorsByLiveKey = new Map([
  ['voiceCandleSequence', ['candle']],
  ['voiceFibonacci', ['fibonacci']],
]);

const averageFactors = (averages: readonly CueAverage[]) => [
  ...new Set(averages.map(({ family }) => family.toLowerCase())),
];

/** The factors that a picture shows. */
function cueFactors(cue: VisualCue): readonly string[] {
  const { regression, candlestick, rsiDivergence, pattern, pivots, trends, averages } = cue;
  if (regression) return ['regression'];
  if (candlestick) return ['candlestick'];
  if (rsiDivergence) return ['rsi'];
  if (pattern) return ['pattern'];
  if (pivots?.length) return ['structure'];
  if (trends?.length) return ['trendLines'];
  return averageFactors(averages ?? []);
}

/**
 * Gives a part of the report the factors by which it is ranked. A part without any keeps an empty list: its share of the
 * bias is then unknown, not zero.
 */
export function withArgumentFactors(
  part: VoicePart,
  liveKey: string | undefined,
  unitKey: string | undefined,
): VoicePart {
  const { visual, audioSection, kind, key } = part;
  if (part.argument || !visual || audioSection === 'swingBreaks' || unrankedKeys.has(liveKey ?? ''))
    return part;
  const cue = typeof visual === 'function' ? undefined : visual;
  const named = factorsByLiveKey.get(liveKey ?? '') ?? argumentFactors(kind ?? key);
  const factors = named.length || !cue ? named : cueFactors(cue);
  return { ...part, argument: { factors, frame: part.frame ?? cue?.frame ?? unitKey } };
}
