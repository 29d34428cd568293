/*
 * Assembles a risk configuration from separate values and returns undefined as soon as one check
 * fails, so a caller gets either a complete result or none. The limits and counts pass a general
 * soundness check, then a comparison with the account's reference. A technical rule, when given,
 * must pass as well, both in its own fields and in the rows it expands into.
 */
import { frames, indicatorFrames } from '../../../market-time/time/frames';
import { technicalCondition } from '../technical/conditions';
import { isSingleRule, technicalRiskRules } from '../technical/rules';
import type { RiskConfig, RiskLimit, TechnicalRule } from '../types';
import { exceedsAccountLimit, isSoundConfig, noLimit, type riskCountKeys } from './limits';

/** The caps on contracts and trades; a missing one is off. */
export type RiskCounts = Partial<Pick<RiskConfig, (typeof riskCountKeys)[number]>>;

function isSoundRule(rule: TechnicalRule): boolean {
  if (isSingleRule(rule)) {
    const { timeframe, average, buy, sell } = rule;
    const sound =
      frames.some(({ key }) => key === timeframe && key !== 'tick') &&
      ['sma', 'ema', 'either'].includes(average) &&
      [buy, sell].every(side => ['off', 'below', 'above'].includes(side));
    if (!sound) return false;
  }
  return technicalRiskRules(rule).every(
    row =>
      indicatorFrames.some(({ key }) => key === row?.timeframe) &&
      [row.buy, row.sell].every(ids => Array.isArray(ids) && ids.every(technicalCondition)),
  );
}

/** The settings made of these values; nothing when one of them is unusable. */
export function validateRisk(
  daily: RiskLimit,
  maximum: RiskLimit,
  reference: number | undefined,
  duration = 0,
  { contracts = 0, dailyTrades = 0, weeklyTrades = 0 }: RiskCounts = {},
  technical?: TechnicalRule,
  gain: RiskLimit = noLimit,
  trade: RiskLimit = noLimit,
): RiskConfig | undefined {
  const config = { daily, gain, maximum, reference, duration, contracts, dailyTrades, weeklyTrades };
  // The gain limit takes part in isSoundConfig through config, but it isn't compared with the
  // reference as the other three limits are.
  const sound =
    isSoundConfig({ ...config, trade }) &&
    ![daily, maximum, trade].some(limit => exceedsAccountLimit(limit, reference)) &&
    (!technical || isSoundRule(technical));
  // A trade limit whose value is 0 leaves no trade key at all, whereas gain is kept even when it
  // is noLimit.
  return sound ? { ...config, ...(trade.value && { trade }), ...(technical && { technical }) } : undefined;
}
