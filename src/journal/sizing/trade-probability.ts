/*
 * Compares how often past entries reached their target with the rate that a trade needs after
 * costs. The policy is checked first, then levels and contract give the break-even in points, and
 * only then is the sample looked at. Invalid levels and too few cases are separate outcomes, so a
 * result can still carry a frequency without valid levels. The summary puts the same assessment
 * into words.
 */
import { wilsonInterval } from '../../market-time/indicators/squeeze-risk';
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import { audioNumber, entryShare } from '../formats';
import type { OutcomeSample } from '../statistics/types';
import type { TradeIdea } from '../trade/types';
import type { ProbabilityAssessment, ProbabilityPolicy, SizedContract } from './types';

/** Fewest past entries from which the share of targets counts. */
export const historicalMinimum = 25;

/** What is asked of a trade until the trader chooses otherwise. */
export const probabilityDefaults: Readonly<ProbabilityPolicy> = Object.freeze({
  minimum: 35,
  mode: 'explore',
  edge: 2,
  commission: 1.27,
  slippage: 2,
  strict: false,
});

/**
 * Both ends are accepted. A stored minimum of 0 is therefore replaced by 35, while an edge of 0 is
 * kept.
 */
const bounds = { minimum: [5, 95], edge: [0, 20], commission: [0, 1000], slippage: [0, 100] } as const;

/** A policy from anything that was stored: what is missing or out of its bounds is as by default. */
export function probabilitySettings(value: unknown): ProbabilityPolicy {
  const given = (value ?? {}) as Partial<Record<keyof ProbabilityPolicy, unknown>>;
  const read = (field: keyof typeof bounds) => {
    const [least, most] = bounds[field];
    const asked = given[field];
    return typeof asked === 'number' && asked >= least && asked <= most ? asked : probabilityDefaults[field];
  };
  return {
    minimum: read('minimum'),
    mode: given.mode === 'adaptive' ? 'adaptive' : 'explore',
    edge: read('edge'),
    commission: read('commission'),
    slippage: read('slippage'),
    strict: given.strict === true,
  };
}

/** Past entries with how they ended. */
export type EnteredCases = Pick<OutcomeSample, 'entered' | 'count'>;

/**
 * Tests a trade: did similar ones reach their target before their stop often enough? Cases without an end count as
 * stops.
 */
export function evaluateTradeProbability(
  idea: TradeIdea | undefined,
  contract: SizedContract | undefined,
  sample: EnteredCases | undefined,
  settings: unknown,
): ProbabilityAssessment {
  const policy = probabilitySettings(settings);
  // Missing levels become NaN, which fails the comparisons below and makes the trade invalid
  // without an exception.
  const { side, entry = Number.NaN, stop = Number.NaN, target = Number.NaN }: Partial<TradeIdea> = idea ?? {};
  const risk = Math.abs(entry - stop);
  const reward = Math.abs(target - entry);
  const pointValue = dollarsPerPoint(contract) ?? Number.NaN;
  // Dollars and ticks are both turned into points. At 5 dollars a point and a tick of 0.25, a
  // commission of 1.27 and 2 ticks cost 0.254 + 0.5 = 0.754 points.
  const cost = policy.commission / pointValue + policy.slippage * (contract?.tickSize ?? Number.NaN);
  // Multiplying by the side lets one test serve both: the stop must lie behind the entry and the
  // target ahead of it.
  const hasLevels =
    (side === 1 || side === -1) && entry > 0 && (entry - stop) * side > 0 && (target - entry) * side > 0;
  // One sum is enough, as a single NaN or infinite part makes it not finite, for example when the
  // contract has no tick size.
  const valid = hasLevels && Number.isFinite(risk + reward + cost);
  // The win rate at which the mean result is zero. Risk 10, reward 20 and cost 1 give 11 / 30,
  // about 0.367.
  const breakEven = valid ? (risk + cost) / (risk + reward) : Number.NaN;
  const isAdaptive = policy.mode === 'adaptive';
  const edge = isAdaptive ? policy.edge / 100 : 0;
  const chosen = policy.minimum / 100;
  // With that break-even, a minimum of 35 and an edge of 2, the adaptive mode asks for about
  // 0.387; the other mode asks for 0.35.
  const required = isAdaptive ? Math.max(chosen, breakEven + edge) : chosen;

  const assessment = { policy, valid, risk, reward, cost, breakEven, required };
  const n = sample?.entered ?? 0;
  const wins = sample?.count.target ?? Number.NaN;
  const enough = Number.isInteger(n) && n >= historicalMinimum && Number.isInteger(wins);
  // Impossible counts are treated like too few cases. This also keeps the share between 0 and 1
  // and n above zero for the interval.
  if (!enough || wins < 0 || wins > n)
    return { ...assessment, enough: false, favorable: false, allowed: false, exploratory: false };

  const frequency = wins / n;
  const interval = wilsonInterval(wins, n)!;
  // Strict compares the lower bound of the interval, so the same share needs more cases to pass.
  const tested = policy.strict ? interval.low : frequency;
  const outcomes = { ...assessment, enough: true, frequency, interval, tested };
  if (!valid) return { ...outcomes, favorable: false, allowed: false, exploratory: false };
  // The mean always uses the plain share, even when strict. With 0.4 in the example above it is 8
  // - 6 - 1 = 1 point.
  const conservativePoints = frequency * reward - (1 - frequency) * risk - cost;
  // Exactly breaking even isn't favorable, because the mean must be above zero.
  const favorable = tested >= breakEven + edge && conservativePoints > 0;
  // Outside the adaptive mode a trade can be allowed and exploratory at once: 0.36 passes a
  // minimum of 0.35 but stays below a break-even of 0.367.
  return {
    ...outcomes,
    conservativePoints,
    advantage: tested - breakEven,
    favorable,
    allowed: tested >= required && (!isAdaptive || favorable),
    exploratory: !favorable,
  };
}

/** The test in one French line. */
export function probabilitySummary(assessment: ProbabilityAssessment): string {
  const { policy, valid, enough, required, breakEven, frequency, interval, conservativePoints } = assessment;
  // The order matters: without valid levels the break-even is NaN, and without enough cases there
  // is no frequency to print.
  if (!valid) return 'TP, SL ou valeur du contrat indisponibles pour calculer le seuil.';
  const base = `Seuil choisi ${entryShare(policy.minimum / 100)} · seuil requis ${entryShare(required)} · équilibre TP/SL après frais ${entryShare(breakEven)}`;
  if (!enough) return `${base} · au moins ${historicalMinimum} entrées comparables nécessaires.`;
  const parts = [
    base,
    `TP avant SL ${entryShare(frequency)}`,
    `borne basse à 95 % ${entryShare(interval?.low)} ${policy.strict ? '(critère activé)' : '(informative)'}`,
    `score conservateur ${audioNumber(conservativePoints)} pts / contrat`,
    assessment.exploratory
      ? 'Exploratoire : avantage historique non établi'
      : 'Critère d’avantage historique respecté',
  ];
  return `${parts.join(' · ')}.`;
}
