import { regimeDefaults } from '../readings/regime';
import type {
  BiasStrength,
  JournalPlan,
  JournalRow,
  TechnicalVotes,
  VoteStrength,
  WeightedUnit,
} from '../types';
import { defaultBiasWeights } from './bias-weights';

/** What the technical factors of a unit say together. */
export interface WeightedBias {
  /** From -1 to 1. */
  score: number;
  /** 0 for a range; absent when too few factors voted. */
  direction?: number;
  strength: VoteStrength;
}

/** The strength of a unit's technical score. */
function voteStrength(score: number): VoteStrength {
  const size = Math.abs(score);
  return size >= 0.72 ? 'forte' : size >= 0.42 ? 'normale' : 'faible';
}

/** Weighs the votes of a unit. One factor alone decides only when the trader weighs no other. */
export function weightedBias(
  votes: TechnicalVotes,
  technical: Readonly<Record<string, number>> = defaultBiasWeights.technical,
): WeightedBias {
  let enabled = 0;
  let signals = 0;
  let sum = 0;
  let total = 0;
  for (const key in technical) {
    const weight = technical[key];
    if (!(weight > 0)) continue;
    enabled++;
    const vote = votes[key as keyof TechnicalVotes];
    if (vote === undefined || !Number.isFinite(vote)) continue;
    signals++;
    sum += weight * vote;
    total += weight;
  }
  const score = signals ? sum / total : 0;
  const bias: WeightedBias = { score, strength: voteStrength(score) };
  if (signals >= (enabled === 1 ? 1 : 2)) bias.direction = Math.abs(score) < 0.08 ? 0 : Math.sign(score);
  return bias;
}

/** The grade of a horizon's score. */
export interface OutlookBias {
  direction: number;
  strength: BiasStrength;
  tone: string;
}

/** Grades the score of a horizon, from -1 to 1. */
export function biasFromOutlookScore(score: number): OutlookBias {
  const size = Math.abs(score);
  const direction = size < 0.2 ? 0 : Math.sign(score);
  const strength = size >= 0.75 ? 'strong' : size >= 0.5 ? 'normal' : 'weak';
  return {
    direction,
    strength,
    tone: direction ? `${direction > 0 ? 'bull' : 'bear'}-${strength}` : 'neutral',
  };
}

/** One score inside each band of `biasFromOutlookScore`. */
const strengthScores: Readonly<Record<BiasStrength, number>> = { weak: 0.33, normal: 0.58, strong: 0.83 };

/** The signed score that a plan stands for. */
export function outlookBiasScore({
  sessionBias,
  direction = 0,
  strength,
}: Pick<JournalPlan, 'sessionBias' | 'direction' | 'strength'>): number {
  return sessionBias?.score ?? direction * (strength ? (strengthScores[strength] ?? 0) : 0);
}

/** What a unit counts in a horizon: a break of regime leads, then a short reversal, then its own direction. */
export function applyHorizonWeight(
  row: Pick<JournalRow, 'direction' | 'shortReversal' | 'regimeShift'> | undefined,
  baseWeight: number,
): WeightedUnit {
  const counts = baseWeight > 0;
  const regimeShift = counts && row?.regimeShift?.active ? row.regimeShift : undefined;
  const shortReversal = counts ? row?.shortReversal : undefined;
  const reversal = shortReversal?.kind === 'reversal' && shortReversal.active ? shortReversal : undefined;
  if (regimeShift)
    return {
      baseWeight,
      weight: baseWeight * regimeDefaults.multiplier,
      direction: regimeShift.direction,
      reversal,
      regimeShift,
    };
  if (reversal)
    return {
      baseWeight,
      weight: baseWeight * (reversal.multiplier ?? 1),
      direction: reversal.reversal,
      reversal,
      regimeShift,
    };
  return { baseWeight, weight: baseWeight, direction: row?.direction, reversal, regimeShift };
}
