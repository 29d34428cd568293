import { biasFromOutlookScore, type OutlookBias, outlookBiasScore } from '../analysis/bias-score';
import type { JournalPlan } from '../types';
import { biasLabel } from './bias-label';
import type { NewsBias } from './types';

/** The bias of a plan with the points of the news; nothing when they change neither its side nor its strength. */
export function tiltMarketBias(
  plan: Pick<JournalPlan, 'direction' | 'strength' | 'sessionBias'>,
  news: Pick<NewsBias, 'direction' | 'points'>,
): OutlookBias | undefined {
  if (!news.direction || !Number.isFinite(plan.direction)) return undefined;
  const bias = biasFromOutlookScore(outlookBiasScore(plan) + news.points / 100);
  const isSame = bias.direction === plan.direction && (!bias.direction || bias.strength === plan.strength);
  return isSame ? undefined : bias;
}

/** Lets the news change the bias of a plan. */
export function applyNewsBias(plan: JournalPlan, news: NewsBias | undefined): JournalPlan {
  const bias = news && tiltMarketBias(plan, news);
  if (!bias) return plan;
  const amended: JournalPlan = { ...plan, ...bias, newsAdjusted: true, label: biasLabel(bias) };
  if (bias.direction === plan.direction) return amended;
  // The levels belonged to the other side.
  const { sl, tp, ...rest } = amended;
  return rest;
}
