import { wilsonInterval } from '../../market-time/indicators/squeeze-risk';
import type { JournalRow, TechnicalVotes } from '../types';
import type { ArgumentPriority, HistoricalSuccess, RankingContext, TradeSuccess, VoicePart } from './types';

/** Fewest past trades from which a frequency is compared. */
const fewestTrades = 30;

interface RankedUnit {
  key: string;
  row: JournalRow;
  /** Its weight, and that of all its votes together. */
  share: number;
  technicalTotal: number;
}

const voteOf = (row: JournalRow, factor: string) => row.biasVotes?.[factor as keyof TechnicalVotes];

/** The units that made the bias, each with its share of it. */
function rankedUnits({ technical, frames, metrics }: RankingContext): RankedUnit[] {
  const given = frames ?? (metrics ? [{ key: metrics.key, weight: 1, row: metrics }] : []);
  const units = given.flatMap(({ key, weight, row }) => {
    if (!(weight >= 0 && weight < Infinity) || row?.direction === undefined) return [];
    let technicalTotal = 0;
    for (const factor in technical)
      if (technical[factor] > 0 && Number.isFinite(voteOf(row, factor))) technicalTotal += technical[factor];
    return technicalTotal > 0 ? [{ key, row, weight, technicalTotal }] : [];
  });
  const total = units.reduce((sum, { weight }) => sum + weight, 0);
  return total > 0 ? units.map(({ weight, ...unit }) => ({ ...unit, share: weight / total })) : [];
}

/** The points that some factors moved the bias by; nothing when one of them has no weight or no vote. */
function contributionOf(
  factors: readonly string[],
  { row, share, technicalTotal }: RankedUnit,
  technical: RankingContext['technical'],
): number | undefined {
  let net = 0;
  for (const factor of factors) {
    const weight = technical[factor];
    if (!(weight >= 0)) return undefined;
    // A factor that the trader switched off moves nothing, whatever it says.
    if (weight > 0) net += weight * (voteOf(row, factor) ?? Number.NaN);
  }
  const points = (100 * share * net) / technicalTotal;
  return factors.length && Number.isFinite(points) ? points : undefined;
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;

function historicalSuccess(success: TradeSuccess | undefined): HistoricalSuccess | undefined {
  if (!success) return undefined;
  const { wins, total, side, horizonMs, comparisonKey, symbol } = success;
  const isValid = Math.abs(side) === 1 && horizonMs > 0 && horizonMs < Infinity && isCount(total);
  if (!isValid || total < fewestTrades || !isCount(wins) || wins > total) return undefined;
  const { low, high } = wilsonInterval(wins, total)!;
  return {
    outcome: 'tp-before-sl',
    side,
    horizonMs,
    wins,
    n: total,
    frequency: wins / total,
    lower: low,
    upper: high,
    comparisonKey: comparisonKey?.trim() || undefined,
    symbol: symbol?.trim() || undefined,
  };
}

const measured =
  'Contribution absolue au biais, selon les poids techniques et le poids effectif de cette unité.';
const unmeasured = 'Contribution indisponible : aucun poids ou vote n’est inventé.';
const compared =
  'À contribution égale et scénario comparable, priorité à la borne inférieure Wilson de la fréquence historique TP avant SL ; mesure non calibrée.';
const notCompared =
  'Probabilité de succès comparable indisponible ; aucune probabilité de zéro n’est attribuée.';

function priorityOf(
  part: VoicePart,
  units: readonly RankedUnit[],
  context: RankingContext,
): ArgumentPriority {
  const { argument, visual } = part;
  const cueFrame = typeof visual === 'object' ? visual.frame : undefined;
  const frame = argument!.frame ?? cueFrame ?? context.metrics?.key;
  const factors = [...new Set(argument!.factors)];
  const found = units.filter(({ key }) => key === frame);
  const points = found.length === 1 ? contributionOf(factors, found[0], context.technical) : undefined;
  const success = historicalSuccess(argument!.success);
  return {
    ...(points !== undefined && {
      contribution: Math.abs(points),
      signedContribution: points,
      frame,
      frameShare: found[0].share,
    }),
    factors,
    historicalSuccess: success,
    explanation: `${points === undefined ? unmeasured : measured} ${success ? compared : notCompared}`,
  };
}

/** What arguments must share for their successes to be compared. */
function comparison({ argumentPriority }: VoicePart): string | undefined {
  const { contribution, historicalSuccess: success } = argumentPriority!;
  if (contribution === undefined || !success) return undefined;
  const { side, horizonMs, comparisonKey = '', symbol = '' } = success;
  return JSON.stringify([contribution, side, horizonMs, comparisonKey, symbol]);
}

const pointsOf = ({ argumentPriority }: VoicePart) => argumentPriority!.contribution ?? -1;
const lowerBound = ({ argumentPriority }: VoicePart) => argumentPriority!.historicalSuccess!.lower;

/** Among arguments of equal weight, those whose successes can be compared take turns by the surer one. */
function orderBySuccess(ranked: VoicePart[]): void {
  const places = new Map<string, number[]>();
  for (const [place, part] of ranked.entries()) {
    const group = comparison(part);
    if (group === undefined) continue;
    if (!places.has(group)) places.set(group, []);
    places.get(group)!.push(place);
  }
  for (const group of places.values()) {
    const ordered = group.map(place => ranked[place]).sort((a, b) => lowerBound(b) - lowerBound(a));
    for (const [index, place] of group.entries()) ranked[place] = ordered[index];
  }
}

/**
 * Orders the arguments of a list by what they moved the bias by, each with that measure; those without one come last.
 * Every other part keeps its place.
 */
export function rankJournalArguments(parts: readonly VoicePart[], context: RankingContext): VoicePart[] {
  const units = rankedUnits(context);
  const ranked = parts
    .filter(({ argument }) => argument)
    .map(part => ({ ...part, argumentPriority: priorityOf(part, units, context) }))
    .sort((a, b) => pointsOf(b) - pointsOf(a));
  orderBySuccess(ranked);
  let next = 0;
  return parts.map(part => (part.argument ? ranked[next++] : part));
}
