import { percentages } from '../percentages';
import type { BiasWeights, NewsWeights, ReversalSettings, SessionWeights, UnitWeights } from '../types';
import { outlookHorizons } from '../units';

/** Key of the trader's bias weighting in the local storage. */
export const biasWeightStorageKey = 'marketBiasWeights';

/** The units that every horizon listens to. */
export const consensusReferenceFrames: readonly string[] = ['1d', 'last-4h', 'last-2h', 'last-1h'];

/** The long units that only some horizons read. */
export const supplementalBiasFrames: readonly string[] = [
  'last-24h',
  'last-48h',
  'last-168h',
  'last-month',
  'last-2-weeks',
  'two-weeks',
  'month',
];

/** The units of the general bias. */
export const generalBiasFrames: readonly string[] = [
  ...['week', '1d', 'last-4h', 'last-2h', 'last-1h', 'last-30m', '15m', '5m', '1m'],
  ...['30s', '15s', '10s', '5s'],
  ...supplementalBiasFrames,
];

/** Per cent that a reference unit gets in a horizon that did not name it. */
const referenceShare = 10;

/** Adds the reference units that a horizon lacks; the others make room in their proportion. */
export function includeConsensusReferences(weights: UnitWeights): UnitWeights {
  const absent = consensusReferenceFrames.filter(key => !(key in weights));
  if (!absent.length) return weights;
  const kept = percentages(Object.entries(weights), 100 - referenceShare * absent.length);
  return { ...kept, ...Object.fromEntries(absent.map(key => [key, referenceShare])) };
}

const generalWeights: UnitWeights = {
  ...Object.fromEntries(generalBiasFrames.map(key => [key, 0])),
  week: 16,
  '1d': 26,
  'last-4h': 17,
  'last-2h': 12,
  'last-1h': 10,
  'last-30m': 7,
  '15m': 5,
  '5m': 4,
  '1m': 3,
};

/** The weights of each horizon as they were stored before the reference units belonged to every one. */
export const formerHorizonWeights: Readonly<Record<string, UnitWeights>> = {
  general: generalWeights,
  ...Object.fromEntries(
    Object.entries(outlookHorizons).map(([key, ranks]) => [key, percentages(Object.entries(ranks))]),
  ),
};

/** The first technical factors with their weights from the time when there were no others. */
const firstFactors = [
  ['structure', 'Structure HH / HL / LH / LL', 15],
  ['regression', 'Régression linéaire', 10],
  ['sma', 'Alignement SMA', 9],
  ['ema', 'Alignement EMA', 6],
  ['trendLines', 'Lignes de tendance', 5],
  ['bos', 'Break of Structure (BOS)', 4],
  ['choch', 'Change of Character (CHoCH)', 6],
  ['sweep', 'Liquidity Sweeps', 6],
  ['orderBlock', 'Order Blocks', 3],
  ['retest', 'Break & Retest confirmé', 4],
  ['pattern', 'Figures chartistes confirmées', 4],
  ['fvg', 'FVG', 1],
  ['ifvg', 'IFVG', 1],
  ['rsi', 'RSI et divergence prix / RSI', 3],
  ['bollinger', 'Bollinger', 1],
  ['candle', '3 dernières bougies · clôturées et en continu', 14],
  ['candlestick', 'Figures de chandeliers japonais confirmées', 8],
] as const;

/** Keys of the technical factors that are older than the Fibonacci one. */
export const preFibonacciFactors: readonly string[] = firstFactors.map(([key]) => key);

/** Per cents of the two factors that came later. */
export const fibonacciWeight = 8;
export const vwapWeight = 5;

/** Brings the first factors to a new total; other keys are dropped. */
export function reallocateTechnicalWeights(
  values: Readonly<Record<string, number>>,
  total: number,
): Record<string, number> {
  return percentages(
    preFibonacciFactors.map(key => [key, values[key] ?? 0] as const),
    total,
  );
}

const firstWeights = reallocateTechnicalWeights(
  reallocateTechnicalWeights(
    Object.fromEntries(firstFactors.map(([key, , weight]) => [key, weight])),
    100 - fibonacciWeight,
  ),
  100 - fibonacciWeight - vwapWeight,
);

/** The technical factors of a unit's vote: key, name and default weight in per cent. */
export const technicalFactors: readonly (readonly [key: string, label: string, weight: number])[] = [
  ...firstFactors.map(([key, label]) => [key, label, firstWeights[key]] as const),
  ['fibonacci', 'Fibonacci · franchissement et maintien des retracements', fibonacciWeight],
  ['vwap', 'VWAP de séance', vwapWeight],
];

export const defaultReversalSettings: Readonly<ReversalSettings> = Object.freeze({
  enabled: true,
  maxMinutes: 15,
  multiplier: 3,
  bodyPercent: 55,
  rangeRatio: 1.5,
  volumeRatio: 1.75,
});

export const defaultNewsBiasWeights: Readonly<NewsWeights> = Object.freeze({
  enabled: true,
  majorMacro: 30,
  otherMacro: 10,
  topEarnings: 24,
  otherEarnings: 5,
  analyst: 6,
  headlines: 4,
  maxAdjustment: 35,
});

/** The most points of bias that each named session may move. */
export const defaultSessionBias: Readonly<SessionWeights> = Object.freeze({
  enabled: true,
  limits: Object.freeze({
    'Pre NY': 12,
    'Economic Data / Earnings Before Open': 18,
    'NY / London': 20,
    'NY Midtime': 8,
    'NY Afternoon': 13,
    'NY Power Hour': 16,
    'NY MOC': 34,
    'NY Close': 12,
    'Aussie Session': 8,
    'Asia Session': 10,
    'Asia After Lunch': 8,
    'Pre Europe Session': 9,
    'Europe Session': 16,
    'Open Europe': 32,
    'Open NY': 38,
    'Open Globex': 21,
  }),
});

/** The weighting of a trader who never changed it. */
export const defaultBiasWeights: BiasWeights = {
  horizons: Object.fromEntries(
    Object.entries(formerHorizonWeights).map(([key, weights]) => [key, includeConsensusReferences(weights)]),
  ),
  technical: Object.fromEntries(technicalFactors.map(([key, , weight]) => [key, weight])),
  reversal: defaultReversalSettings,
  news: defaultNewsBiasWeights,
  sessions: defaultSessionBias,
};
