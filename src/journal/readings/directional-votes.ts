/*
 * Turns trend measures into directional votes: one function compares a price with its averages,
 * the other combines a regression and a swing direction with an average vote that its caller
 * supplies.
 */
import { type RegressionLine, regressionLength } from '../../market-time/indicators/regression';
import type { MarketStructure } from '../../market-time/structure/patterns';
import { compare } from '../measures';
import type { TechnicalVotes } from '../types';

/** The side on which a price and its averages agree; nothing without the price or the two faster averages. */
export function averageAlignment(
  price: number | undefined,
  fast: number | undefined,
  middle: number | undefined,
  slow: number | undefined,
  band: number,
): number | undefined {
  if (![price, fast, middle].every(Number.isFinite)) return undefined;
  const slope = compare(fast! - middle!, band);
  // Without a finite slow average its side copies the slope, so it cannot spoil the agreement.
  const slowSide = Number.isFinite(slow) ? compare(middle! - slow!, band) : slope;
  const agrees = compare(price! - middle!, band) === slope && (slowSide === 0 || slowSide === slope);
  return agrees ? slope : 0;
}

const leastFit = 0.2;
const structureVotes = { Bull: 1, Bear: -1, Mixte: 0 } as const;

/** The votes of the regression, the simple averages and the swings. */
export function directionalVotes(
  regression: Pick<RegressionLine, 'slope' | 'rSquared'> | null | undefined,
  structure: Pick<MarketStructure, 'direction'>,
  meanRange: number | undefined,
  smaVote: number | undefined,
): Pick<TechnicalVotes, 'regression' | 'sma' | 'structure'> {
  let vote: number | undefined;
  if (regression) {
    const rise = regression.slope * (regressionLength - 1);
    // A fit below 0.2, or a missing one, votes 0 however steep the line is. Otherwise the rise
    // over the whole line is held against 0.35 of the mean range, a band that becomes 0 when no
    // range is given.
    vote = (regression.rSquared ?? 0) < leastFit ? 0 : compare(rise, 0.35 * (meanRange ?? 0));
  }
  return {
    regression: vote,
    sma: smaVote,
    structure: structure.direction ? structureVotes[structure.direction] : undefined,
  };
}
