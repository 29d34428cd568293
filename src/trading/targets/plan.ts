import { type LevelMark, ranks } from '../../chart/types';
import type { Contract } from '../../feeds/types';
import { targetStopLevels } from '../../market-time/levels/price-levels';
import { number } from '../../shell/formats';
import type { TargetPlan } from './types';

/** The plan has an entry, and every level has a price. */
export const isDrawable = (plan: TargetPlan, contract: Contract | undefined): boolean =>
  Boolean(plan.contractId) &&
  Number.isFinite(plan.entry) &&
  targetStopLevels(plan, contract).length === plan.levels.length;

/** The prices of a plan in one line. */
export function planPreview(plan: TargetPlan, contract: Contract | undefined): string {
  const levels = targetStopLevels(plan, contract).map(
    ({ tag, price, dollars }) =>
      `${tag} ${number(price)}${dollars === null ? '' : ` (${number(dollars)} $ US)`}`,
  );
  return levels.length
    ? [contract!.name, ...levels].join(' · ')
    : 'Saisis le prix d’entrée et une distance positive.';
}

/** The plan without its entry: its prices become distances, which wait for the next one. */
export function withoutEntry(plan: TargetPlan, tickSize: number): TargetPlan {
  const levels = plan.levels.map(level =>
    level.unit === 'price'
      ? { ...level, unit: 'points' as const, value: Math.max(tickSize, Math.abs(level.value - plan.entry)) }
      : level,
  );
  return { ...plan, entry: Number.NaN, levels };
}

/** The lines of a plan. Its entry is left out where the position's own line stands. */
export function chartTargetLevels(plan: TargetPlan, contract: Contract, averageEntry?: number): LevelMark[] {
  const marks = targetStopLevels(plan, contract).map(
    (level): LevelMark => ({ rank: ranks.targetPlan, line: 'under', level }),
  );
  if (!Number.isFinite(plan.entry) || plan.entry === averageEntry) return marks;
  const level = { label: 'Entry', price: plan.entry, color: '#6baeff', kind: 'target-stop' } as const;
  return [{ rank: ranks.entry, line: 'under', level }, ...marks];
}
