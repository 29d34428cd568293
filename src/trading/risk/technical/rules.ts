import type { TechnicalRisk, TechnicalRiskVerdict } from '../../../journal/grades/types';
import { indicatorFrames } from '../../../market-time/time/frames';
import { guard } from '../../../shell/guard';
import { directionOf, type Side } from '../../sides';
import type {
  OrderMarket,
  RiskProfile,
  SingleTechnicalRule,
  TechnicalRule,
  TechnicalRuleRow,
} from '../types';
import { technicalCondition } from './conditions';
import { technicalModel } from './model';

/** Whether a stored rule has the older form. */
export const isSingleRule = (rule: TechnicalRule): rule is SingleTechnicalRule => !Array.isArray(rule);

/** The rows of a stored rule. */
export function technicalRiskRules(rule: TechnicalRule | undefined): readonly TechnicalRuleRow[] {
  if (!rule || !isSingleRule(rule)) return rule ?? [];
  const kinds = rule.average === 'either' ? ['ema', 'sma'] : [rule.average];
  const ids = (side: string) =>
    side === 'below' || side === 'above' ? kinds.map(kind => `${kind}:6:${side}`) : [];
  return [{ timeframe: rule.timeframe, buy: ids(rule.buy), sell: ids(rule.sell) }];
}

/** Whether a side has conditions; without a side, whether either has. */
export function hasTechnicalRisk(rule: TechnicalRule | undefined, side?: Side): boolean {
  const sides: Side[] = side ? [side] : ['buy', 'sell'];
  return technicalRiskRules(rule).some(row => sides.some(one => row[one]?.length > 0));
}

/**
 * What the technical rules say of an entry; nothing when its side has none. One condition that is met refuses, and so
 * does one that can't be read.
 */
export function technicalRiskDecision(
  rule: TechnicalRule | undefined,
  side: Side,
  price: number | undefined,
  source: OrderMarket['source'],
): TechnicalRiskVerdict | undefined {
  const rows = technicalRiskRules(rule).filter(row => row[side]?.length > 0);
  let unread: TechnicalRiskVerdict | undefined;
  for (const { timeframe, [side]: ids } of rows) {
    const unit = indicatorFrames.find(({ key }) => key === timeframe)?.label ?? timeframe;
    const prefix = `${side === 'buy' ? 'Long' : 'Short'} bloqué · ${unit}.`;
    const refusal = { allowed: false, timeframe };
    if (!Number.isFinite(price))
      return { ...refusal, unavailable: true, reason: `${prefix} Cotation récente indisponible.` };
    const model = technicalModel(
      guard('technical source', () => source(timeframe)),
      price!,
    );
    for (const { id, label, test } of ids.flatMap(one => technicalCondition(one) ?? [])) {
      const met = guard(`technical condition ${id}`, () => test(model));
      if (met) return { ...refusal, condition: id, reason: `${prefix} ${met}` };
      if (met === undefined) {
        const reason = `${prefix} Historique ou indicateur indisponible · ${label}.`;
        unread ??= { ...refusal, unavailable: true, condition: id, reason };
      }
    }
  }
  return unread ?? (rows.length ? { allowed: true } : undefined);
}

/** Why the technical rules refuse an entry. */
export const technicalOrderBlock = (
  ...question: Parameters<typeof technicalRiskDecision>
): string | undefined => technicalRiskDecision(...question)?.reason;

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
