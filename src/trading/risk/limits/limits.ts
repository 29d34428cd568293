import type { RiskAction, RiskConfig, RiskLimit } from '../types';

/** A limit that is off. */
export const noLimit: Readonly<RiskLimit> = Object.freeze({ value: 0, unit: 'usd' });

/** The settings of an account for which nothing was set. */
export const defaultRisk: Readonly<RiskConfig> = Object.freeze({
  trade: noLimit,
  daily: noLimit,
  gain: noLimit,
  maximum: noLimit,
  duration: 0,
  contracts: 0,
  dailyTrades: 0,
  weeklyTrades: 0,
});

/** The caps on contracts and trades. */
export const riskCountKeys = ['contracts', 'dailyTrades', 'weeklyTrades'] as const;

/** Whether a cap on contracts or trades is set. */
export const riskLimitsEnabled = (config: RiskConfig): boolean => riskCountKeys.some(key => config[key] > 0);

/** Whether a value is a usable amount above 0. */
export const isPositive = (value: number | undefined): value is number =>
  Number.isFinite(value) && value! > 0;

const isLimit = ({ value, unit }: RiskLimit): boolean =>
  (unit === 'usd' || unit === 'percent') && Number.isFinite(value) && value >= 0;

const isCount = (value: number): boolean => Number.isSafeInteger(value) && value >= 0;

/** Whether the limits, the caps and the duration of these settings can be judged. */
export const isSoundConfig = (config: RiskConfig): boolean =>
  [config.daily, config.gain, config.maximum, config.trade ?? noLimit].every(isLimit) &&
  [config.duration, ...riskCountKeys.map(key => config[key])].every(isCount) &&
  (config.reference === undefined || isPositive(config.reference));

/** The balance against which per cents are taken: the fixed one once it was captured. */
export function accountRiskReference(config: RiskConfig, balance: number | undefined): number | undefined {
  if (config.referenceSource === 'account' && isPositive(config.reference)) return config.reference;
  return isPositive(balance) ? balance : undefined;
}

/** Whether the limits can't be judged without a reference balance. */
export function needsReference({
  daily,
  maximum,
  gain,
  trade,
}: Pick<RiskConfig, 'daily' | 'maximum' | 'gain' | 'trade'>): boolean {
  const inPercent = (limit?: RiskLimit) => limit?.unit === 'percent' && limit.value > 0;
  return daily.value > 0 || maximum.value > 0 || inPercent(gain) || inPercent(trade);
}

/** Whether a loss limit is more than the whole account. */
export function exceedsAccountLimit({ value, unit }: RiskLimit, reference: number | undefined): boolean {
  return unit === 'percent' ? value > 100 : Number.isFinite(reference) && value > reference!;
}

/** The action that a stored text means. */
export function riskLiquidationAction(action: unknown, fallback: RiskAction = 'liquidate-block'): RiskAction {
  return action === 'liquidate' || action === 'liquidate-block' ? action : fallback;
}

/** Whether VevozudU's own loss limit takes the place of the trader's maximum. */
export const usesAutomaticZirivezMll = (config: RiskConfig): boolean =>
  config.zirivezMllMode === 'automatic' || Number.isFinite(config.zirivezMll);

/** Whether two settings have the same maximum loss, so that its lock stays. */
export function sameMaximumBasis(before: RiskConfig, after: RiskConfig): boolean {
  const sameAction = (key: 'zirivezMllAction' | 'maximumAction') =>
    riskLiquidationAction(before[key]) === riskLiquidationAction(after[key]);
  if (usesAutomaticZirivezMll(before) !== usesAutomaticZirivezMll(after)) return false;
  if (usesAutomaticZirivezMll(after)) return sameAction('zirivezMllAction');
  return (
    before.reference === after.reference &&
    before.maximum.unit === after.maximum.unit &&
    before.maximum.value === after.maximum.value &&
    sameAction('maximumAction')
  );
}
