import type { CandlePressure, JournalRow, JournalSource, TechnicalVotes, WeightedUnit } from '../types';
import { applyHorizonWeight, type WeightedBias, weightedBias } from './bias-score';
import { type FormingCandleOptions, formingCandleVote } from './forming-candle-vote';

/** The bias of a unit with its forming candle, and what that candle changed. */
export function candleWeightedBias(
  key: string,
  source: JournalSource,
  meanRange: number | undefined,
  votes: TechnicalVotes,
  technical: Readonly<Record<string, number>>,
  options: FormingCandleOptions,
): { bias: WeightedBias; candlePressure?: CandlePressure } {
  const closedBias = weightedBias(votes, technical);
  const { candle: closed } = votes;
  if (!source.current || !(technical.candle > 0) || closed === undefined) return { bias: closedBias };
  const live = formingCandleVote(key, source, meanRange, options);
  if (!live || !(live.share > 0)) return { bias: closedBias };

  const { vote, share, currentOnly } = live;
  const combined = (1 - share) * closed + share * vote;
  const bias = weightedBias({ ...votes, candle: combined }, technical);
  const candlePressure: CandlePressure = {
    closed,
    live: vote,
    share,
    currentOnly,
    combined,
    confirmedDirection: closedBias.direction,
    scoreDelta: bias.score - closedBias.score,
  };
  return { bias, candlePressure };
}

/**
 * What a unit counts in a horizon. Its forming candle raises or lowers the weight by up to a half and never turns the
 * direction.
 */
export function candleWeightedUnit(row: JournalRow | undefined, baseWeight: number): WeightedUnit {
  const unit = applyHorizonWeight(row, baseWeight);
  const { direction, regimeShift, reversal, weight } = unit;
  const pressure = row?.candlePressure;
  if (!direction || regimeShift || reversal || pressure?.confirmedDirection !== direction) return unit;
  const change = Math.max(-0.5, Math.min(0.5, pressure.scoreDelta * direction));
  return Number.isFinite(change) ? { ...unit, weight: weight * (1 + change) } : unit;
}
