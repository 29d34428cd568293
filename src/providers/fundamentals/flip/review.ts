/*
 * Derives a long-term buy, neutral or sell orientation by running the same model a second time on
 * financial records alone. The first run, or a context handed in by the caller, feeds only the
 * explanatory steps; label, rows and conclusion come from the second. Orientation needs both a
 * score past the threshold and half of the evidence, for the index as for each company. The steps
 * join context, ranking and conclusion in that order.
 */
import { percent, plain, signed } from './figures';
import { fundamentalFlip, isHalfCovered } from './flip';
import { contextSteps, type ReviewStep } from './review-context';
import { rankingSteps, type TopRow } from './review-ranking';
import type { FlipInput, FundamentalFlipModel } from './types';

/** The long-term orientation of the Nasdaq-100, explained step by step. */
export interface FundamentalReviewReport {
  asOf: number;
  steps: ReviewStep[];
  /** The ten companies that weigh most in it. */
  rows: TopRow[];
  /**
   * -1 to sell, 0 for neutral, 1 to buy.
   */
  direction: number;
  label: string;
  conclusion: string;
  /** Half of the structural evidence is there. */
  qualified: boolean;
}

/**
 * All five blocks are named because one left out would fall back to its default weight. After
 * normalization the ratios have a factor of 1.
 */
const structuralWeights = { fundamentals: 100, earnings: 0, analysts: 0, news: 0, reports: 0 };

/** Without half of the evidence there is nothing to buy or to sell. */
function orientation({ direction, coverage }: { direction: number; coverage: number }) {
  // A score of -40 at a coverage of 0.4 has a direction of -1 but ends up neutral.
  const kept = isHalfCovered(coverage) ? direction : 0;
  return { direction: kept, label: ['Vente', 'Neutre', 'Achat'][kept + 1] };
}

function topRows({ companies }: FundamentalFlipModel): TopRow[] {
  // The filter makes a new array, so sorting leaves the model's own order alone. Symbols settle
  // the last ties, which keeps the ranking stable between runs. The orientation is spread after
  // the row and so replaces its bullish or bearish label.
  return companies
    .filter(({ available }) => available)
    .sort(
      (a, b) =>
        Math.abs(b.contribution) - Math.abs(a.contribution) ||
        b.weight - a.weight ||
        a.symbol.localeCompare(b.symbol),
    )
    .slice(0, 10)
    .map((row, place) => ({
      ...row,
      ...orientation(row),
      rank: place + 1,
      detail: row.evidence.fundamentals.reasons
        .map(
          ({ detail, weight, signal }) =>
            `${detail} · poids interne ${percent(weight!)} · signal ${signed(signal)}`,
        )
        .join(' ; '),
    }));
}

function groundsOf({ coverage, replay, direction, companies }: FundamentalFlipModel): string {
  // Tested before the direction, since thin coverage is the reason to give even where the score
  // passes the threshold.
  if (!isHalfCovered(coverage))
    return replay
      ? 'Couverture historique inférieure à 50 %.'
      : 'Couverture inférieure à 50 % : données insuffisantes pour une orientation achat ou vente.';
  if (!direction) return 'Les arguments ne franchissent pas le seuil directionnel.';
  // The model has sorted its companies by size of contribution, so the first three on the winning
  // side are the strongest.
  const main = companies.filter(row => row.direction === direction).slice(0, 3);
  return `Principaux contributeurs : ${main.map(({ symbol }) => symbol).join(', ')}.`;
}

/** Reads the orientation from ratios, growth and profit alone: recent events are explained, not extrapolated. */
export function fundamentalReview(
  input: FlipInput,
  context = fundamentalFlip(input),
): FundamentalReviewReport {
  const { now, replay, records, weights, universe, settings } = input;
  // Events, headlines and market inputs are not passed on, so they cannot touch the result. The
  // other settings stay, including the threshold and the age limit.
  const structural = fundamentalFlip({
    now,
    replay,
    records,
    weights,
    universe,
    settings: { ...settings, weights: structuralWeights },
  });
  const { score, coverage, threshold } = structural;
  const { direction, label } = orientation(structural);
  const rows = topRows(structural);
  const conclusion = `Orientation fondamentale long terme : ${label}. Score structurel ${signed(score)} sur 100, couverture ${percent(coverage)}, seuil directionnel ${plain(threshold)} points. ${groundsOf(structural)} Lecture qualitative des derniers relevés financiers, sans prévision de rendement ni probabilité calibrée.`;
  const steps = [
    ...contextSteps(context),
    ...rankingSteps(rows, threshold),
    { title: 'Conclusion long terme', text: conclusion, direction },
  ];
  // Qualified refers to the coverage of the structural run, not to that of the context.
  return { asOf: now, steps, rows, direction, label, conclusion, qualified: isHalfCovered(coverage) };
}
