/*
 * Keeps the protection in step with the position and with the bracket settings. After a fill it
 * compares the size before and after, then rebuilds, trims or extends the plan, which is saved as
 * the newest of the state's target changes. The settings choose between one plan around the
 * average price and separate groups for each entry, whose keys carry the entry's id.
 */
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { targetStopLevels } from '../../../market-time/levels/price-levels';
import { allocateBracket, bracketQuantities } from '../../../trading/risk/orders/bracket-allocation';
import { directionOf } from '../../../trading/sides';
import { replayOpenLots } from '../../../trading/simulated/ledger';
import type {
  BracketSettings,
  ReplayOrder,
  ReplayPnl,
  ReplayTranche,
} from '../../../trading/simulated/types';
import { isDistance } from '../../../trading/targets/distances';
import type { BracketGroup, BracketLevel, TargetPlan } from '../../../trading/targets/types';
import { positionAt, replayOrderQuote } from '../quote';
import type { AccountHost, TradedReplay } from '../types';
import { activePlan, planSide, replayPlanAfterExit, saveReplayOrderTarget } from './plan';

type Tranche = Pick<ReplayTranche, 'id' | 'quantity' | 'fill'>;
type Protection = Pick<TargetPlan, 'levels' | 'groups'>;

/** The levels that count in the settings' mode. */
export const usableLevels = ({ levels, average }: BracketSettings): BracketLevel[] =>
  average ? levels.filter(({ tag }) => tag.endsWith('1')) : levels;

function atPrices(state: TradedReplay, plan: TargetPlan): BracketLevel[] {
  // From here on the levels are fixed prices, no longer distances, so they stay put when the
  // average price of the position moves.
  return targetStopLevels(plan, state.contract).map(({ label, price }) => ({
    tag: label,
    unit: 'price',
    value: price,
  }));
}

/** The protection of one entry, around its own price. */
export function replayEntryBracket(
  state: TradedReplay,
  side: TargetPlan['side'],
  { id, quantity, fill }: Tranche,
  levels: BracketLevel[],
): Required<Protection> {
  const groups = allocateBracket(quantity, levels);
  // Only the levels that some group refers to are kept below; a level that was given no contracts
  // would protect nothing.
  const used = bracketQuantities(groups);
  // Two entries can both have a TP1, so the id tells them apart: entry 7 gets `7:TP1`. The same
  // function names the levels and the groups, which is what links them.
  const keyOf = (tag: string | undefined) => tag && `${id}:${tag}`;
  return {
    levels: atPrices(state, { side, entry: fill.price, contracts: quantity, levels })
      .filter(({ tag }) => used.has(tag))
      .map(level => ({ ...level, key: keyOf(level.tag), entryPrice: fill.price, entryOrderId: id })),
    groups: groups.map(group => ({
      quantity: group.quantity,
      entryOrderId: id,
      tp: keyOf(group.tp),
      sl: keyOf(group.sl),
    })),
  };
}

/** The whole position around its average price, or else each of these entries, after what was protected before. */
function automaticPlan(
  state: TradedReplay,
  position: ReplayPnl,
  settings: BracketSettings,
  tranches: readonly Tranche[],
  previous?: Protection,
): TargetPlan {
  // Callers come here only with an open position, so there is an average price to read.
  const base = {
    side: planSide(position.quantity),
    entry: position.average!,
    contracts: Math.abs(position.quantity),
  };
  // No groups are given, so saveReplayOrderTarget shares the full size out over the levels.
  // Whatever was protected before is replaced.
  if (settings.average)
    return { ...base, levels: atPrices(state, { ...base, levels: usableLevels(settings) }), average: true };
  // New entries go after the earlier ones. The order matters, because an exit takes contracts from
  // the first groups on.
  const added = tranches.map(tranche => replayEntryBracket(state, base.side, tranche, settings.levels));
  const parts = previous ? [previous, ...added] : added;
  return {
    ...base,
    levels: parts.flatMap(part => part.levels),
    groups: parts.flatMap(part => part.groups ?? []),
  };
}

function withoutContracts(groups: readonly BracketGroup[], closed: number): BracketGroup[] {
  // With groups of 2, 2 and 1 and 3 contracts closed, the first group goes, the second keeps 1 and
  // the third stays whole.
  let left = closed;
  return groups.flatMap(group => {
    const taken = Math.min(left, group.quantity);
    left -= taken;
    return taken < group.quantity ? { ...group, quantity: group.quantity - taken } : [];
  });
}

/** Rebuilds, trims or extends the protection after a fill. */
export function syncReplayEntryAfterFill(host: AccountHost, state: TradedReplay, order: ReplayOrder): void {
  const { id, fill, quantity } = order;
  if (!fill) return;
  const position = positionAt(state, fill);
  // The earlier size is found by undoing the fill: long 2 after a buy of 3 means short 1 before.
  const [after, before] = [position.quantity, position.quantity - directionOf(order.side) * quantity];
  const own = order.bracketSettings;
  // An order's own levels count only if they share the average mode in force, since a common plan
  // and plans per entry can't be mixed.
  const settings = own && own.average === state.bracketSettings.average ? own : state.bracketSettings;
  const plan = activePlan(state);
  const save = (next: TargetPlan | null, automatic?: boolean) =>
    saveReplayOrderTarget(state, next, fill.time, automatic);

  // The signs differ when a position opens, closes or flips. The old plan is then of no use, and
  // only the contracts beyond zero are protected: short 1 and a buy of 3 leave 2.
  if (Math.sign(after) !== Math.sign(before)) {
    host.disarm();
    if (after && settings.enabled)
      save(automaticPlan(state, position, settings, [{ id, fill, quantity: Math.abs(after) }]), true);
    else if (plan) save(null);
  } else if (Math.abs(after) < Math.abs(before)) {
    if (plan) save(replayPlanAfterExit(plan, withoutContracts(plan.groups!, quantity)));
  } else if (settings.enabled) {
    // Contracts held without a plan enter as a group with no target and no stop, so that the
    // groups still add up to the whole position.
    const previous = plan ?? { levels: [], groups: [{ quantity: Math.abs(before) }] };
    save(automaticPlan(state, position, settings, [{ id, fill, quantity }], previous), true);
  } else if (plan) save({ ...plan, groups: [...plan.groups!, { quantity, entryOrderId: id }] });
}

/** Puts new settings in force. New levels alone wait for the next entry. */
export function applyReplayBracket(state: TradedReplay, settings: BracketSettings): void {
  const { time } = replayOrderQuote(state);
  const before = state.bracketSettings;
  state.bracketSettings = settings;
  state.bracketSettingsChanges.push({ time, settings });
  const position = positionAt(state);
  // Switching off removes a plan only if it is marked automatic. A hand edit keeps the mark of the
  // plan that it changes, so an edited automatic plan goes too.
  if (!settings.enabled) {
    if (state.targetChanges.at(-1)?.automatic) saveReplayOrderTarget(state, null, time);
  } else if (position.quantity && (!before.enabled || before.average !== settings.average)) {
    // Built from the lots still open and without the previous plan, so levels that were moved by
    // hand are lost here.
    const plan = automaticPlan(state, position, settings, replayOpenLots(state.orders, time));
    saveReplayOrderTarget(state, plan, time, true);
  }
}

/** Why settings can't be kept. */
export function bracketSettingsError(state: TradedReplay, settings: BracketSettings): string | undefined {
  // A distance in dollars can become a price only if the contract's value per point is known.
  const isSound = (level: BracketLevel) =>
    isDistance(level) && (level.unit !== 'usd' || dollarsPerPoint(state.contract) !== undefined);
  if (!settings.levels.every(isSound))
    return 'Vérifie les distances, les ticks entiers et la valeur en USD du contrat.';
  // In average mode only tags that end in 1 count, so a TP2 alone isn't enough. Disabled settings
  // may be empty, but their distances were still checked above.
  if (!settings.enabled || usableLevels(settings).length) return undefined;
  return settings.average
    ? 'Saisis TP1 ou SL1 pour activer le bracket commun.'
    : 'Saisis au moins un TP ou un SL pour activer le bracket.';
}
