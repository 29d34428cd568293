import type { LiveSeries } from '../../feeds/types';
import { movingAverageTrend, smaTrend, type TrendReading } from '../../market-time/indicators/average-trend';
import { linearRegression, regressionLength } from '../../market-time/indicators/regression';
import { fibonacci, fibonacciPrice } from '../../market-time/levels/fibonacci';
import { type MarketStructure, marketStructure } from '../../market-time/structure/patterns';
import type { Bar, PriceMark, PriceMode } from '../../market-time/types';
import { fibLabel, missing, number } from '../../shell/formats';

/** A last price older than this no longer speaks for the market. */
export const recentPriceAge = 90_000;

/** The technical bias of a unit and what it rests on. */
export interface TechnicalSummary {
  bias: string;
  reasoning: string;
  /** Written reasons, one a line. */
  details: string;
  /** Changes when the bias or one of its ingredients does, never with the price alone. */
  signature: string;
}

/** A summary that also says whether it was made at a live price. */
export interface TechnicalSnapshot extends TechnicalSummary {
  source: 'En direct' | 'Dernière bougie disponible';
}

/** The series fields that a summary reads. */
export type SummarySeries = Pick<LiveSeries, 'closed' | 'current' | 'smas' | 'emaMetrics'>;

/** 1 up, -1 down, 0 neither, null when it can't be told. */
type Vote = number | null;

const slopeFormat = new Intl.NumberFormat('fr-CA', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 3,
  signDisplay: 'exceptZero',
});

/** Writes the slope of a regression in points a bar. */
export const regressionSlope = (slope: number): string => slopeFormat.format(slope);

const trendVotes = { Bull: 1, Bear: -1, Range: 0, Mixte: 0 };
const trendWords = { Bull: 'haussier', Bear: 'baissier', Range: 'range' };

const side = (vote: Vote): string =>
  vote === null ? missing : vote > 0 ? 'au-dessus' : vote < 0 ? 'en dessous' : 'au niveau';

const trendWord = (trend: TrendReading | null): string => (trend ? trendWords[trend.direction] : missing);

/** The labels of the confirmed pivots, the high one first; with their prices when asked. */
export function pivotLabels({ high, low }: MarketStructure, prices = false): string[] {
  return [high, low].flatMap(pivot =>
    pivot ? [prices ? `${pivot.label} ${number(pivot.price)}` : pivot.label] : [],
  );
}

/** The levels around a price: none for a bar without direction. */
function fibonacciBracket(bar: Bar, price: number) {
  const levels = fibonacci
    .map(ratio => ({ ratio, price: fibonacciPrice(bar, ratio) }))
    .filter(
      (level): level is { ratio: (typeof fibonacci)[number]; price: number } => level.price !== undefined,
    )
    .sort((a, b) => a.price - b.price);
  if (!levels.length) return undefined;
  return {
    below: levels.findLast(level => level.price <= price),
    above: levels.find(level => level.price > price),
  };
}

function bias(votes: readonly Vote[]): string {
  const known = votes.filter(vote => vote !== null);
  if (known.length < 3) return 'Données insuffisantes';
  const score = known.reduce((sum, vote) => sum + vote, 0);
  if (Math.abs(score) < 3) return 'Range';
  return `${score > 0 ? 'Haussier' : 'Baissier'} · ${Math.abs(score) >= 4 ? 'Fort' : 'Modéré'}`;
}

/** The technical summary of a unit's shown bar at a price. */
export function summarizeFrame(
  series: SummarySeries,
  price: number,
  mode?: Pick<PriceMode, 'price' | 'estimated'>,
): TechnicalSummary | undefined {
  const bar = series.current ?? series.closed.at(-1);
  if (!bar || !Number.isFinite(price)) return undefined;

  const sma = smaTrend(series.smas, price);
  const ema = movingAverageTrend(series.emaMetrics, price);
  const structure = marketStructure(series.closed);
  const modeVote = mode ? Math.sign(price - mode.price) : null;
  const fibVote = bar.h > bar.l ? Math.sign(price - (bar.h + bar.l) / 2) : null;
  const votes: Vote[] = [
    modeVote,
    sma && trendVotes[sma.direction],
    ema && trendVotes[ema.direction],
    structure.direction && trendVotes[structure.direction],
    fibVote,
  ];
  const count = (value: Vote) => votes.filter(vote => vote === value).length;
  const bracket = fibonacciBracket(bar, price);
  const level = (found?: { ratio: number; price: number }) =>
    found ? `${fibLabel(found.ratio * 100)} % à ${number(found.price)}` : missing;
  const regression = linearRegression(series.closed);
  const summary = bias(votes);

  return {
    bias: summary,
    reasoning: `${count(1)} à la hausse · ${count(-1)} à la baisse · ${count(0)} neutre(s) · ${count(null)} indisponible(s)`,
    details: [
      `Prix ${number(price)} · Mode ${mode ? `${mode.estimated ? '≈ ' : ''}${number(mode.price)} (${side(modeVote)})` : missing}`,
      `SMA ${trendWord(sma)} · EMA ${trendWord(ema)}`,
      `Structure ${pivotLabels(structure, true).join(' / ') || missing}`,
      bracket
        ? `Fibo ${side(fibVote)} de 50 % · Bas ${level(bracket.below)} · Haut ${level(bracket.above)}`
        : `Fibo ${missing}`,
      `Régression (${regressionLength} clôtures) · ${
        regression
          ? `Pente ${regressionSlope(regression.slope)} pts/bougie · R² ${number(regression.rSquared)}`
          : 'Historique insuffisant'
      }`,
    ].join('\n'),
    signature: JSON.stringify([
      summary,
      sma?.direction ?? null,
      ema?.direction ?? null,
      modeVote,
      mode?.estimated ?? null,
      pivotLabels(structure),
      bracket?.below?.ratio ?? null,
      bracket?.above?.ratio ?? null,
      fibVote,
    ]),
  };
}

/** The summary of a unit at the last price while that is fresh, else at the close of its newest bar. */
export function technicalSnapshot(
  series: SummarySeries,
  last: PriceMark | undefined,
  feedReady: boolean | undefined,
  now: number,
  mode?: Pick<PriceMode, 'price' | 'estimated'>,
): TechnicalSnapshot | undefined {
  const live = feedReady && last && Number.isFinite(last.price) && now - last.time <= recentPriceAge;
  const bar = series.current ?? series.closed.at(-1);
  const summary = bar && summarizeFrame(series, live ? last.price : bar.c, mode);
  if (!summary) return undefined;
  const source = live ? 'En direct' : 'Dernière bougie disponible';
  return {
    ...summary,
    source,
    details: `${source}\n${summary.details}`,
    signature: `${source}|${summary.signature}`,
  };
}

/** The colour class of a bias, by the word that it begins with. */
export function biasTone(bias: string | undefined): '' | 'positive' | 'negative' {
  if (bias?.startsWith('Haussier')) return 'positive';
  return bias?.startsWith('Baissier') ? 'negative' : '';
}

/** The classes of a table cell that shows a bias. */
export function biasCell(bias: string | undefined): string {
  const tone = biasTone(bias);
  return tone && `${tone} bg-${tone}`;
}
