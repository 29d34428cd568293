import { calendarDay, hour } from '../../../market-time/time/clock';
import { clamp } from '../../../shell/values/clamp';
import { ageLimitDays, fundamentalHorizonDays, type Horizon } from '../horizon';
import type { CompanyBlock, FlipBlock, FlipSettings } from './types';

/** The blocks that are read company by company, in their order. */
export const companyBlocks: readonly CompanyBlock[] = ['fundamentals', 'earnings', 'analysts', 'news'];

/** All blocks, in their order. */
export const flipBlocks: readonly FlipBlock[] = [...companyBlocks, 'reports'];

/** What the blocks are called. */
export const flipComponentLabels: Readonly<Record<FlipBlock, string>> = {
  fundamentals: 'Ratios et croissance',
  earnings: 'Résultats publiés',
  analysts: 'Upgrades / downgrades',
  news: 'Nouvelles des entreprises',
  reports: 'Rapports et contexte de marché',
};

/** What the blocks weigh until the trader says otherwise. */
export const defaultFlipWeights: Readonly<Record<FlipBlock, number>> = {
  fundamentals: 35,
  earnings: 25,
  analysts: 15,
  news: 15,
  reports: 10,
};

/** The settings within their bounds; spans are in ms. */
export interface FlipRules {
  /** They add up to 1, unless all are 0. */
  factors: Record<FlipBlock, number>;
  threshold: number;
  horizon?: Horizon;
  window: number;
  halfLife: number;
  maxAgeDays: number;
}

const bounded = (value: number | undefined, least: number, most: number, usual: number) =>
  Number.isFinite(value) ? clamp(value!, least, most) : usual;

function normalizedWeights({ weights }: FlipSettings): FlipRules['factors'] {
  const factors = { ...defaultFlipWeights };
  for (const block of flipBlocks) factors[block] = bounded(weights?.[block], 0, 100, factors[block]);
  const total = Object.values(factors).reduce((sum, weight) => sum + weight) || 1;
  for (const block of flipBlocks) factors[block] /= total;
  return factors;
}

function eventSpans({ horizon, shortDays, windowHours }: FlipSettings) {
  if (!horizon)
    return {
      window: (windowHours === 3 || windowHours === 36 ? windowHours : 24) * hour,
      halfLife: 6 * hour,
    };
  const window = fundamentalHorizonDays(horizon, shortDays) * calendarDay;
  return { window, halfLife: horizon === 'long' ? 180 * calendarDay : window / 2 };
}

/** Brings the trader's settings within their bounds. */
export function flipRules(settings: FlipSettings = {}): FlipRules {
  return {
    factors: normalizedWeights(settings),
    threshold: bounded(settings.threshold, 1, 30, 5),
    horizon: settings.horizon,
    maxAgeDays: ageLimitDays(settings.maxAgeDays),
    ...eventSpans(settings),
  };
}
