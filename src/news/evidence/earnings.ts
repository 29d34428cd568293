/*
 * Weighs company results as evidence of a direction for the index. A published figure and a
 * headline each become a signal, which `scored` turns into a direction and a weight under a key
 * for the issuer. That shared key is how `mergeEarningsGuidance` pairs a published result with an
 * outlook told by a headline. Evidence is refused with undefined when its timing, its company or
 * its figures do not qualify.
 */
import type { BiasEvidence } from '../../journal/adjustments/types';
import type { NewsWeights } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { isKnownPublication, type NewsTiming, unpublishedBases } from '../article/times';
import { type IssuerIndex, type IssuerProfile, issuerOf } from '../nasdaq-scope';
import type { NewsArticle } from '../types';
import { readResultsHeadline } from './results-headline';
import { fullAtOne } from './surprise';

/** The published result of a company. A release field that is present holds, even when it is empty. */
export interface EarningsResult extends NewsTiming {
  symbol: string;
  actual?: number | null;
  consensus?: number | null;
  source?: string;
  /**
   * When the key is present, even as null, it replaces `time`.
   */
  releaseTime?: number | null;
  releaseConsensus?: number | null;
}

type EarningsWeights = Partial<Pick<NewsWeights, 'topEarnings' | 'otherEarnings'>>;

const refusedBases = [...unpublishedBases, 'schedule', 'scheduled'];
const guidanceReach = 30 * minute;

/**
 * An absent `timingVerified` passes; an explicit false does not.
 */
const isAdmissible = (row: NewsTiming, now: number) =>
  row.timingVerified !== false && isKnownPublication(row, now, refusedBases);

/**
 * A gap of 20% of the consensus gives a ratio of 1. For 2.1 against 1.95 it is 0.15 / 0.39, about
 * 0.38. The floor of 0.05 prevents a division by zero when the consensus is zero.
 */
const epsSurprise = (actual: number, consensus: number) =>
  fullAtOne((actual - consensus) / Math.max(0.05, 0.2 * Math.abs(consensus)));

/** A result with the time and the consensus of its publication. */
export function asPublished<Result extends EarningsResult>(result: Result): Result {
  return {
    ...result,
    time: 'releaseTime' in result ? result.releaseTime : result.time,
    consensus: 'releaseConsensus' in result ? result.releaseConsensus : result.consensus,
  };
}

/**
 * The capacity is the weight of a full signal; the sign goes to `direction`, so the weight is
 * never negative.
 */
function scored(
  signal: number,
  profile: IssuerProfile,
  { topEarnings = 24, otherEarnings = 5 }: EarningsWeights,
) {
  const { issuer, top, scale, exposure, rank } = profile;
  const capacity = (top ? topEarnings : otherEarnings) * scale;
  return {
    key: `earnings:${issuer}`,
    direction: Math.sign(signal),
    weight: capacity * Math.abs(signal),
    priority: top ? 3 : 1,
    category: top ? 'topEarnings' : 'otherEarnings',
    capacity,
    exposure,
    rank,
  } as const;
}

/** What the earnings per share of a member of the index weigh against their consensus. */
export function earningsReleaseEvidence(
  result: EarningsResult,
  index: IssuerIndex,
  config: EarningsWeights,
  now: number,
): BiasEvidence | undefined {
  const published = asPublished(result);
  const { symbol, time, actual, consensus, source } = published;
  const profile = index.get(issuerOf(symbol));
  if (!profile || !isAdmissible(published, now)) return undefined;
  // `Number.isFinite` also refuses null and undefined, which makes the assertions below hold.
  if (!Number.isFinite(actual) || !Number.isFinite(consensus)) return undefined;
  const signal = epsSurprise(actual!, consensus!);
  return {
    ...scored(signal, profile, config),
    time: time!,
    title: `${symbol} · BPA ${actual} contre ${consensus} attendu`,
    verified: true,
    source,
    signalBasis: 'BPA publié contre consensus',
  };
}

/** What a headline about the results or the outlook of one company weighs. */
export function earningsHeadlineEvidence(
  item: NewsArticle,
  index: IssuerIndex,
  config: EarningsWeights,
  now: number,
): BiasEvidence | undefined {
  if (item.analystAction || !isAdmissible(item, now)) return undefined;
  // Symbols of one issuer count once, and issuers outside the index drop out. Exactly one must
  // remain, or the headline cannot be assigned to a company.
  const profiles = [...new Set(item.symbols?.map(issuerOf))].flatMap(issuer => index.get(issuer) ?? []);
  const reading =
    profiles.length === 1 && readResultsHeadline(item.headline, item.categories?.includes('earnings'));
  if (!reading) return undefined;
  const { pair, worded, outlook } = reading;
  // Quoted figures go before wording, which counts for at most 0.65 when `worded` is 1.
  const eps = pair ? epsSurprise(...pair) : 0.65 * worded;
  const epsBasis = pair ? 'BPA et consensus cités dans la manchette' : 'Surprise décrite dans la manchette';
  // Headlines count for three quarters. A worded beat without outlook gives 0.75 × 0.65 = 0.4875,
  // or 11.7 of a capacity of 24; an outlook of 1 with no result gives 0.75 × 0.45 = 0.3375, or
  // 8.1.
  return {
    ...scored(0.75 * (outlook ? 0.55 * eps + 0.45 * outlook : eps), profiles[0], config),
    time: item.time!,
    title: item.headline,
    verified: false,
    guidanceDirection: outlook,
    signalBasis: outlook ? 'Perspectives publiées et résultats disponibles dans la manchette' : epsBasis,
  };
}

/** A published result adjusted by the outlook that a headline of the same half hour tells. */
export function mergeEarningsGuidance(
  release: BiasEvidence | undefined,
  { key, verified, guidanceDirection: outlook = 0, title, source, time }: BiasEvidence,
): BiasEvidence | undefined {
  // The first argument must be the verified result and the second the unverified headline, both of
  // one issuer, with an outlook of exactly 1 or -1.
  if (!release?.verified || verified !== false || Math.abs(outlook) !== 1 || key !== release.key)
    return undefined;
  // The negated comparison also refuses a time that is NaN. The headline may come before or after
  // the result.
  if (!Number.isFinite(release.capacity) || !(Math.abs(time - release.time) <= guidanceReach))
    return undefined;
  // The outlook can reverse the result: 0.7 × 9.23 - 0.3 × 24 is about -0.74.
  const signal = 0.7 * release.direction * release.weight! + 0.3 * outlook * release.capacity!;
  return {
    ...release,
    direction: Math.sign(signal),
    weight: Math.abs(signal),
    guidanceDirection: outlook,
    guidance: { title, source, time },
    signalBasis: 'BPA publié contre consensus, ajusté selon les perspectives annoncées',
  };
}
