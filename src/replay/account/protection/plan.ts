import { targetStopLevels } from '../../../market-time/levels/price-levels';
import { allocateBracket, bracketQuantities } from '../../../trading/risk/orders/bracket-allocation';
import type { Side } from '../../../trading/sides';
import { replayOpenLots } from '../../../trading/simulated/ledger';
import type { BracketGroup, BracketLevel, TargetPlan } from '../../../trading/targets/types';
import type { TradedReplay } from '../types';

/** A level of the protection at its price, with the contracts that it closes. */
export interface ActiveLevel {
  tag: string;
  key: string;
  price: number;
  quantity: number;
  /** The plan's own record. It stays the same object for as long as the level is untouched. */
  record: BracketLevel;
}

/** What a level is known by. */
export const levelKey = ({ key, tag }: { key?: string; tag: string }): string => key ?? tag;

/** The side of a position. */
export const planSide = (quantity: number): TargetPlan['side'] => (quantity > 0 ? 'long' : 'short');

/** The side of the orders that close a position. */
export const closingSide = (quantity: number): Side => (quantity > 0 ? 'sell' : 'buy');

/** The protection in force. */
export const activePlan = (state: TradedReplay): TargetPlan | undefined =>
  state.targetChanges.at(-1)?.plan ?? undefined;

/** Puts a protection in force, or none. It is as automatic as the one before, unless told. */
export function saveReplayOrderTarget(
  state: TradedReplay,
  plan: TargetPlan | null,
  time: number,
  automatic = state.targetChanges.at(-1)?.automatic ?? false,
): void {
  const allocated = plan && { ...plan, groups: plan.groups ?? allocateBracket(plan.contracts, plan.levels) };
  state.targetChanges.push({ plan: allocated, time, automatic: plan !== null && automatic });
}

/** The plan with these groups and the levels that they still use; none without a group. */
export function replayPlanAfterExit(plan: TargetPlan, groups: BracketGroup[]): TargetPlan | null {
  const used = bracketQuantities(groups);
  return groups.length
    ? { ...plan, groups, levels: plan.levels.filter(level => used.has(levelKey(level))) }
    : null;
}

/** The levels of the protection that carry contracts. */
export function currentReplayTargetLevels(state: TradedReplay): ActiveLevel[] {
  const plan = activePlan(state);
  if (!plan) return [];
  const quantities = bracketQuantities(plan.groups ?? []);
  return plan.levels.flatMap(record => {
    const key = levelKey(record);
    const quantity = quantities.get(key);
    const [priced] = targetStopLevels({ ...plan, levels: [record] }, state.contract);
    return quantity && priced ? { tag: record.tag, key, price: priced.price, quantity, record } : [];
  });
}

/** The protection to work on by hand: the one in force, else one without levels over the open entries. */
export function planToEdit(
  state: TradedReplay,
  { quantity, average }: { quantity: number; average?: number },
  time: number,
): TargetPlan & { groups: BracketGroup[] } {
  const saved = activePlan(state);
  return {
    entry: average!,
    contracts: Math.abs(quantity),
    levels: [],
    ...saved,
    contractId: state.contract.id,
    side: planSide(quantity),
    groups:
      saved?.groups ??
      replayOpenLots(state.orders, time).map(lot => ({ quantity: lot.quantity, entryOrderId: lot.id })),
  };
}
