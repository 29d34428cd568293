import type { TechnicalRisk } from '../../../journal/grades/types';
import { directionOf } from '../../sides';
import type { OrderMarket, RiskProfile } from '../types';
import { technicalRiskDecision } from './rules';

/** What an account's technical rules say of each side, for the journal; nothing while its settings aren't known. */
export function consensusTechnicalRisk(
  { ready, saving, config }: RiskProfile,
  { price, source }: OrderMarket,
  accountLabel: string,
): TechnicalRisk | undefined {
  if (!ready || saving) return undefined;
  const risk: TechnicalRisk = {};
  for (const side of ['buy', 'sell'] as const) {
    const decision = technicalRiskDecision(config.technical, side, price, source);
    if (decision) risk[directionOf(side)] = { ...decision, accountLabel };
  }
  return risk;
}
