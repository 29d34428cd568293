/*
 * Takes a position to break-even in one of two ways: by a local SL1 level, or by changing the
 * stops that work at the broker. `breakEvenIsLocal` decides on the view the page holds, and
 * `zirivezBreakEven` gives the price or an error in both. The native way reads the account again
 * within its turn and plans from that read.
 */
import type { ActionResult } from '../../action-result';
import type { ZirivezPosition } from '../../types';
import { liveScope, matchesScope } from '../account/availability';
import { refreshInventory } from '../account/inventory';
import type { Core } from '../account/state';
import { brokerView } from '../account/view';
import { accountUnavailable, newTurn, refuse, runChange } from '../orders/lane';
import { modifyOrder } from '../orders/transmit';
import { readFor } from '../orders/turn';
import { protectivePriceFields } from '../orders/wire';
import { armLocalTarget, prepareLocalTarget } from '../protection/local-targets';
import { breakEvenIsLocal, zirivezBreakEven } from '../protection/protection';
import { samePosition } from '../records';
import type { ZirivezScope } from '../types';

/** Moves the position's stops to its entry price; without one at VevozudU, this page holds the stop. */
export async function moveToBreakEven(
  core: Core,
  { position: seen }: { position: ZirivezPosition },
  offset: number,
): Promise<ActionResult> {
  const scope = core.connection?.scope;
  let view = brokerView(core);
  // With SL1 already armed, the choice stays local without another read.
  if (view && breakEvenIsLocal(view) && view.localTargets?.SL1 === undefined) {
    // The stop of a bracket may have come since the last read.
    await refreshInventory(core);
    view = brokerView(core);
  }
  // The read above takes time. If the scope was replaced meanwhile, the view no longer belongs to
  // what was asked.
  if (!scope || !view || core.connection?.scope !== scope) return refuse(core, accountUnavailable);
  if (!breakEvenIsLocal(view)) return moveNativeStops(core, scope, seen, offset);
  const plan = zirivezBreakEven(view, view.tradePrice, offset);
  if (plan.error !== undefined) return refuse(core, plan.error);
  const draft = prepareLocalTarget(core, 'SL1', plan.price, seen);
  return draft.error === undefined ? armLocalTarget(core, draft) : refuse(core, draft);
}

/**
 * Nothing is taken back on a failure: if the second of three stops fails, the first keeps its new
 * price and the third its old one.
 */
function moveNativeStops(
  core: Core,
  scope: ZirivezScope,
  seen: ZirivezPosition,
  offset: number,
): Promise<ActionResult> {
  const { contract } = scope;
  const turn = newTurn(core, scope, true);
  return runChange(turn, async () => {
    const read = await readFor(turn);
    // Checked before the first change, so that no stop is moved for a position the caller hasn't
    // seen.
    if (!samePosition(seen, read.position))
      throw new Error('La position a changé. Réessaie avec les données à jour.');
    const view = { ...read, contract, canProtect: matchesScope(core, scope, true) };
    const plan = zirivezBreakEven(view, liveScope(core, scope)?.tradePrice, offset);
    if (plan.error !== undefined) throw new Error(plan.error);
    const { stops = [], price } = plan;
    const moved: string[] = [];
    for (const stop of stops) {
      await modifyOrder(turn, { orderId: stop.id, ...protectivePriceFields(stop, price, contract.tickSize) });
      moved.push(`#${stop.id}`);
      // Renewed after each change, so a failure at the third stop can still name the first two.
      turn.progress = ` Stops déjà modifiés : ${moved.join(', ')}.`;
    }
    const coverage = plan.local ? 0 : plan.coverage;
    return {
      text: `Break-even appliqué à ${moved.length} stop(s) · ${coverage}/${seen.size} contrat(s) couvert(s).`,
    };
  });
}
