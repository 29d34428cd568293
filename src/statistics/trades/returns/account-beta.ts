/*
 * Estimates how strongly an account's equity moves with a benchmark, or returns a reason for
 * declining. Both series are checked and indexed by time, matched on equal times, turned into
 * returns between neighbouring periods and fitted by least squares. Each check returns at once, so
 * later steps can rely on positive values, one point per time and enough returns. A stored replay
 * series takes the same path after being split into its two sides.
 */
import { minute } from '../../../market-time/time/clock';
import { counted } from '../../../shell/french';
import { clamp } from '../../../shell/values/clamp';
import { betaInterval, type ReplayBetaSeries } from './beta-series';
import { type CashFlow, isPositive, withoutFlows } from './cash-flows';

/** The value of an account or of its benchmark at the end of a period. */
export interface BetaPoint {
  time: number;
  value: number;
  complete?: boolean;
  /** No return is taken across a change of it. */
  segment?: string;
  accountId?: string;
}

/** The premises of an estimate. */
export interface BetaOptions {
  asOf?: number;
  intervalMs?: number;
  minReturns?: number;
  currency?: string;
  flowsKnown?: boolean;
  cashFlows?: readonly CashFlow[];
  benchmarkLabel?: string;
  accountId?: string;
}

interface Sample {
  /** Number of returns. */
  n: number;
  intervalMs?: number;
  benchmarkLabel?: string;
  accountId?: string;
}

interface Fit {
  beta: number;
  /** Absent when the account never moved. */
  correlation?: number;
  rSquared?: number;
}

/** How an account moved with its benchmark, or why that can't be told. */
export type BetaEstimate =
  | (Sample & Fit & { ready: true; from: number; to: number; note: string })
  | (Sample & { ready: false; reason: string });

interface PairedReturn {
  time: number;
  own: number;
  market: number;
}

/** The points by time, oldest first; nothing when one of them is unusable. */
function checkedPoints(points: readonly BetaPoint[], asOf: number, accountId: string | undefined) {
  if (!Array.isArray(points)) return undefined;
  // Points later than asOf or without a finite time are dropped rather than refused. The filter
  // also makes a new array, so the sort below leaves the caller's order alone.
  const known = points.filter(point => Number.isFinite(point?.time) && point.time <= asOf);
  const byTime = new Map<number, BetaPoint>();
  for (const point of known.sort((a, b) => a.time - b.time)) {
    // A point is foreign only when both ids are known and differ; a point without an id is
    // accepted.
    const isForeign = accountId && point.accountId && point.accountId !== accountId;
    // One bad value, an incomplete period or a second point at the same time rejects the whole
    // series, since leaving it out would hide a gap in the data.
    if (!isPositive(point.value) || point.complete === false || byTime.has(point.time) || isForeign)
      return undefined;
    byTime.set(point.time, point);
  }
  return byTime;
}

function pairedReturns(account: Map<number, BetaPoint>, benchmark: Map<number, BetaPoint>, interval: number) {
  // Only times that both maps hold survive. The account's map was filled in time order, so the
  // pairs are in time order too.
  const pairs = [...account.values()].flatMap(own => {
    const market = benchmark.get(own.time);
    return market ? [{ own, market }] : [];
  });
  return pairs.slice(1).flatMap(({ own, market }, index): PairedReturn[] => {
    // The index counts from the sliced array, so it points at the pair just before this one in the
    // full array.
    const before = pairs[index];
    // A return must span exactly one interval. With 5-minute periods, points at 0, 5, 15 and 20
    // minutes give returns ending at 5 and 20, and none across the gap. Two absent segments count
    // as equal.
    const follows =
      own.time - before.own.time === interval &&
      own.segment === before.own.segment &&
      market.segment === before.market.segment;
    if (!follows) return [];
    return [
      {
        time: own.time,
        own: own.value / before.own.value - 1,
        market: market.value / before.market.value - 1,
      },
    ];
  });
}

/** Nothing when the benchmark never moved. */
function regress(returns: PairedReturn[]): Fit | undefined {
  const mean = (side: 'own' | 'market') => returns.reduce((sum, one) => sum + one[side], 0) / returns.length;
  const [ownMean, marketMean] = [mean('own'), mean('market')];
  // These stay plain sums: dividing each by the number of returns would cancel out in both the
  // beta and the correlation.
  let [covariance, ownSquares, marketSquares] = [0, 0, 0];
  for (const { own, market } of returns) {
    covariance += (own - ownMean) * (market - marketMean);
    ownSquares += (own - ownMean) ** 2;
    marketSquares += (market - marketMean) ** 2;
  }
  if (marketSquares === 0) return undefined;
  const beta = covariance / marketSquares;
  // A flat account has a beta of 0, but its correlation would divide by zero, so it is left out.
  if (!(ownSquares > 0)) return { beta };
  // Rounding can push the quotient slightly past 1 or -1, hence the clamp.
  const correlation = clamp(covariance / Math.sqrt(ownSquares * marketSquares), -1, 1);
  return { beta, correlation, rSquared: correlation ** 2 };
}

/** The beta of an account's net equity against a benchmark, from the simple returns of the periods that both have. */
export function accountBeta(
  accountPoints: readonly BetaPoint[],
  benchmarkPoints: readonly BetaPoint[],
  options: BetaOptions = {},
): BetaEstimate {
  const {
    asOf = Date.now(),
    intervalMs = betaInterval,
    minReturns = 30,
    benchmarkLabel,
    accountId,
  } = options;
  const sample = { intervalMs, benchmarkLabel, accountId };
  const refuse = (reason: string, n = 0): BetaEstimate => ({ ready: false, reason, n, ...sample });
  if (options.currency !== 'USD') return refuse('Une équité nette périodique en USD est nécessaire.');
  // Flows must be declared known: leaving the option out refuses the estimate, while known flows
  // without a list count as none.
  if (!options.flowsKnown || !withoutFlows(options.cashFlows ?? []))
    return refuse('Dépôts/retraits absents ou non ajustés : bêta du compte indisponible.');
  // This runs before the points are read, because asOf filters them and the interval decides which
  // of them are neighbours.
  if (!Number.isFinite(asOf) || !isPositive(intervalMs) || !Number.isInteger(minReturns) || minReturns < 3)
    return refuse('Période ou minimum d’observations invalide.');
  if (!benchmarkLabel?.trim()) return refuse('Benchmark Nasdaq-100 non identifié.');
  const account = checkedPoints(accountPoints, asOf, accountId);
  const benchmark = checkedPoints(benchmarkPoints, asOf, accountId);
  if (!account || !benchmark)
    return refuse('Valeurs positives, périodes complètes et compte unique vérifiés requis.');

  const returns = pairedReturns(account, benchmark, intervalMs);
  const [n, minutes] = [returns.length, intervalMs / minute];
  // Thirty returns in an unbroken run need 31 common points, and each gap costs one more. The
  // refusal still reports how many were found.
  if (n < minReturns)
    return refuse(
      `Au moins ${minReturns} rendements communs complets de ${minutes} min sont nécessaires (${counted(n, 'disponible')}).`,
      n,
    );
  const found = regress(returns);
  if (!found) return refuse('Variation du benchmark nulle : bêta non défini.', n);
  // Finite returns can still overflow when squared or multiplied, which would make the quotient
  // infinite or NaN.
  if (!Number.isFinite(found.beta)) return refuse('Estimation hors plage numérique.', n);
  const note = `${benchmarkLabel} · ${n} rendements simples communs de ${minutes} min · équité nette réalisée et latente, frais inclus. Estimation descriptive, non prédictive.`;
  // A return carries the time of its end, so the range starts one interval before the first one.
  // Both ends exist because at least three returns are required.
  return {
    ready: true,
    ...found,
    n,
    ...sample,
    from: returns[0].time - intervalMs,
    to: returns[n - 1].time,
    note,
  };
}

/** The beta of a replay, from the series that was kept with it. */
export function betaFromReplaySeries(
  series: ReplayBetaSeries | undefined,
  options?: BetaOptions,
): BetaEstimate {
  if (!series?.points?.length) {
    const reason = series?.reason ?? 'Aucune série d’équité/benchmark enregistrée pour ce replay.';
    return { ready: false, n: 0, reason };
  }
  // Only the equity side carries the segment; that is enough to stop returns across a contract
  // change, as both sides come from the same points. Options given by the caller override what was
  // stored.
  return accountBeta(
    series.points.map(({ time, equity, complete, segment }) => ({ time, value: equity, complete, segment })),
    series.points.map(({ time, benchmark, complete }) => ({ time, value: benchmark, complete })),
    { ...series, ...options },
  );
}
