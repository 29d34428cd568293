import { percentages } from '../percentages';
import type { BiasWeights, NewsWeights, ReversalSettings, SessionWeights, UnitWeights } from '../types';
import {
  consensusReferenceFrames,
  defaultBiasWeights,
  defaultNewsBiasWeights,
  defaultReversalSettings,
  defaultSessionBias,
  fibonacciWeight,
  formerHorizonWeights,
  includeConsensusReferences,
  preFibonacciFactors,
  reallocateTechnicalWeights,
  vwapWeight,
} from './bias-weights';

type Saved = Readonly<Record<string, unknown>>;
type Weights = Readonly<Record<string, number>>;

const recordOf = (value: unknown): Saved | undefined =>
  typeof value === 'object' && value !== null ? (value as Saved) : undefined;

const isPercentage = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 100;

/** Whether a group holds whole per cents that add up to exactly 100. */
export function validPercentages(group: Saved): group is Weights {
  const values = Object.values(group);
  return values.every(isPercentage) && values.reduce((sum, value) => sum + value, 0) === 100;
}

/** Whether a value may be the weight of a kind of news or of a session. */
export function validNewsWeight(value: unknown): value is number {
  return isPercentage(value) && value <= 50;
}

/** The saved values of a group under the keys of its default; the whole default when they no longer fit together. */
function completed(saved: Saved, defaults: Weights): Weights {
  const group = Object.fromEntries(
    Object.entries(defaults).map(([key, value]) => [key, saved[key] ?? value]),
  );
  return validPercentages(group) ? group : defaults;
}

function horizonWeights(key: string, saved: Saved | undefined): UnitWeights {
  const defaults = defaultBiasWeights.horizons[key];
  if (!saved) return defaults;
  const former = formerHorizonWeights[key];
  // Stored before the reference units belonged to every horizon.
  if (consensusReferenceFrames.some(unit => !(unit in former) && (saved[unit] ?? undefined) === undefined)) {
    const units = Object.keys(defaults).filter(
      unit => unit in former || (saved[unit] ?? undefined) !== undefined,
    );
    const group = Object.fromEntries(units.map(unit => [unit, saved[unit] ?? former[unit]]));
    if (validPercentages(group)) return includeConsensusReferences(group);
  }
  return completed(saved, defaults);
}

/** The default weights of the first 16 factors of an older version. */
const formerTechnicalDefaults = [18, 14, 12, 8, 7, 5, 6, 6, 4, 4, 4, 2, 2, 4, 2, 2];

/** Only factors of this list count in the group. */
const holdsOnly = (group: Weights, factors: readonly string[]) =>
  Object.entries(group).every(([key, weight]) => weight === 0 || factors.includes(key));

/** Makes room for the factors that a stored group does not know yet, without changing what the others mean. */
function technicalWeights(saved: Saved | undefined): Weights {
  const defaults = defaultBiasWeights.technical;
  if (!saved || formerTechnicalDefaults.every((weight, i) => saved[preFibonacciFactors[i]] === weight))
    return defaults;

  let group = saved;
  if (!('candlestick' in group) && validPercentages(group)) {
    const { candle = 0 } = group;
    const candlestick = Math.min(8, Math.round((candle * 8) / 22));
    group = { ...group, candle: candle - candlestick, candlestick };
  }
  if (!('fibonacci' in group) && validPercentages(group) && holdsOnly(group, preFibonacciFactors))
    group = { ...reallocateTechnicalWeights(group, 100 - fibonacciWeight), fibonacci: fibonacciWeight };
  const withFibonacci = [...preFibonacciFactors, 'fibonacci'];
  if (!('vwap' in group) && validPercentages(group) && holdsOnly(group, withFibonacci)) {
    const weights = group;
    const rows = withFibonacci.map(key => [key, weights[key] ?? 0] as const);
    const rest = 100 - vwapWeight;
    const others =
      weights.fibonacci === fibonacciWeight
        ? { ...percentages(rows.slice(0, -1), rest - fibonacciWeight), fibonacci: fibonacciWeight }
        : percentages(rows, rest);
    group = { ...others, vwap: vwapWeight };
  }
  return completed(group, defaults);
}

const reversalLimits = {
  multiplier: [1, 5],
  bodyPercent: [25, 100],
  rangeRatio: [1, 5],
  volumeRatio: [1, 5],
} as const;

/** Stored with the weights: what has it was chosen by the trader, not kept from the defaults of an older version. */
export const biasWeightRevision = 2;

function reversalSettings(saved: Saved = {}, revision?: unknown): ReversalSettings {
  const settings = { ...defaultReversalSettings };
  const { enabled, maxMinutes } = saved;
  if (typeof enabled === 'boolean') settings.enabled = enabled;
  // An older version read reversals on five minutes at most: who kept its defaults follows the new ones.
  const isFormerDefault =
    revision === undefined &&
    Object.entries(defaultReversalSettings).every(
      ([key, value]) => saved[key] === (key === 'maxMinutes' ? 5 : value),
    );
  if (!isFormerDefault && (maxMinutes === 1 || maxMinutes === 5 || maxMinutes === 15))
    settings.maxMinutes = maxMinutes;
  for (const key of Object.keys(reversalLimits) as (keyof typeof reversalLimits)[]) {
    const value = saved[key];
    const [least, most] = reversalLimits[key];
    if (typeof value === 'number' && value >= least && value <= most) settings[key] = value;
  }
  return settings;
}

function newsWeights(saved: Saved = {}): NewsWeights {
  const weights = { ...defaultNewsBiasWeights };
  for (const key of Object.keys(weights) as (keyof NewsWeights)[]) {
    const value = saved[key];
    if (key === 'enabled') {
      if (typeof value === 'boolean') weights.enabled = value;
    } else if (validNewsWeight(value)) weights[key] = value;
  }
  return weights;
}

function sessionWeights(saved: Saved = {}): SessionWeights {
  const limits = recordOf(saved.limits) ?? {};
  return {
    enabled: typeof saved.enabled === 'boolean' ? saved.enabled : defaultSessionBias.enabled,
    limits: Object.fromEntries(
      Object.entries(defaultSessionBias.limits).map(([key, limit]) => {
        const value = limits[key];
        return [key, validNewsWeight(value) ? value : limit];
      }),
    ),
  };
}

/** A sound weighting from whatever was stored: each bad group falls back to its own default. */
export function normalizeBiasWeights(stored: unknown): BiasWeights {
  const saved = recordOf(stored);
  if (!saved) return defaultBiasWeights;
  const horizons = recordOf(saved.horizons);
  return {
    horizons: Object.fromEntries(
      Object.keys(defaultBiasWeights.horizons).map(key => [
        key,
        horizonWeights(key, recordOf(horizons?.[key])),
      ]),
    ),
    technical: technicalWeights(recordOf(saved.technical)),
    reversal: reversalSettings(recordOf(saved.reversal), saved.revision),
    news: newsWeights(recordOf(saved.news)),
    sessions: sessionWeights(recordOf(saved.sessions)),
  };
}
