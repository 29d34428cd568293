/*
 * Turns a bar that reaches protective levels into market exits. Each group is tested with its own
 * levels against the part of the bar that it may have lived through, and hits that share an entry,
 * tag and price become one order. The groups that weren't hit form the plan saved at the end.
 */
import { type ExecutionBar, placeReplayOrder } from '../../../trading/simulated/orders';
import { replayTargetExit } from '../../../trading/simulated/target-exit';
import type { ReplayOrder } from '../../../trading/simulated/types';
import type { BracketGroup, TargetPlan } from '../../../trading/targets/types';
import { positionAt } from '../quote';
import type { AccountHost, TradedReplay } from '../types';
import { closingSide, currentReplayTargetLevels, replayPlanAfterExit, saveReplayOrderTarget } from './plan';

/** What is sure to have come after an entry's fill: the close, and for a limit the wick that it fell into. */
function barAfter({ fill, side, type }: ReplayOrder, bar: ExecutionBar): ExecutionBar {
  const o = fill!.price;
  // A fill at the open has the whole bar after it.
  if (o === bar.o) return bar;
  const isStop = type.startsWith('stop');
  // A buy limit filled at 99 in a bar with high 103, low 98 and close 100 gets a high of 100, as
  // 103 may have come before the fill, and keeps the low of 98.
  return {
    ...bar,
    o,
    h: side === 'buy' || isStop ? Math.max(o, bar.c) : bar.h,
    l: side === 'sell' || isStop ? Math.min(o, bar.c) : bar.l,
  };
}

/** For each group, the rest of the bar on which its entry has just filled. */
function afterEntries({ orders }: TradedReplay, plan: TargetPlan, bar: ExecutionBar) {
  const entrySide = plan.side === 'long' ? 'buy' : 'sell';
  // Exits carry a reason, so they aren't mistaken for entries.
  const entries = orders.filter(
    ({ reason, placedAt, side, fill }) =>
      !reason && placedAt < bar.time && side === entrySide && fill?.time === bar.time,
  );
  return (group: BracketGroup) => {
    // An average plan covers the position as a whole, so a lone entry stands for each of its
    // groups. Otherwise the id decides, and a group without a match can't be hit.
    const entry =
      plan.average && entries.length === 1 ? entries[0] : entries.find(({ id }) => id === group.entryOrderId);
    return entry && barAfter(entry, bar);
  };
}

/** Executes the levels of the protection that a bar reaches; `afterLimit` only those of the bar's own entries. */
export function executeReplayTarget(
  host: AccountHost,
  state: TradedReplay,
  bar: ExecutionBar,
  afterLimit = false,
): boolean {
  const { plan, time: savedAt = 0 } = state.targetChanges.at(-1) ?? {};
  // A plan saved at this bar's time or later wasn't in force for the whole bar. Only the
  // `afterLimit` pass may use it.
  if (!plan || (!afterLimit && savedAt >= bar.time)) return false;
  const levels = currentReplayTargetLevels(state);
  const observed = afterLimit ? afterEntries(state, plan, bar) : () => bar;
  const exits = new Map<string, { tag: string; price: number; quantity: number; entryOrderId?: number }>();
  const remaining = plan.groups!.filter(group => {
    const seen = observed(group);
    const own = levels.filter(({ key }) => key === group.tp || key === group.sl);
    const hit = seen && replayTargetExit(own, plan.side, seen);
    if (!hit) return true;
    // Two groups of 1 contract that hit the same stop for the same entry give one exit of 2.
    const id = `${group.entryOrderId} ${hit.tag} ${hit.price}`;
    const quantity = (exits.get(id)?.quantity ?? 0) + group.quantity;
    exits.set(id, { ...hit, quantity, entryOrderId: group.entryOrderId });
    return false;
  });
  const held = exits.size && positionAt(state, { time: bar.time }).quantity;
  if (!held) return false;

  for (const { tag, price, quantity, entryOrderId } of exits.values()) {
    const request = { side: closingSide(held), type: 'market', quantity } as const;
    const order = placeReplayOrder(state.orders, request, { price, time: bar.time });
    Object.assign(order, { reason: tag, exitEntryId: entryOrderId });
    host.alert(`${tag} exécuté · ${quantity} ct`, price, bar.time, 'Exécution TP/SL replay');
  }
  host.disarm();
  // The bar's own time keeps a second plain pass over the same bar from executing the remaining
  // levels.
  saveReplayOrderTarget(state, replayPlanAfterExit(plan, remaining), bar.time);
  return true;
}
