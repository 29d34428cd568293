import { type ActionResult, refused } from '../../action-result';
import { available, mayExit } from '../account/availability';
import { onThisContract } from '../account/elsewhere';
import { refreshInventory } from '../account/inventory';
import { readOpen } from '../account/read-open';
import type { Core } from '../account/state';
import { newTurn, runChange, runEntry, runExit } from '../orders/lane';
import { placedLately } from '../orders/sent-orders';
import { cancelledOrGone, cancelOrder } from '../orders/transmit';
import { type EntryApproval, readFor, selectionChanged, type Turn } from '../orders/turn';
import type { Active, ContractAction, ZirivezInventory } from '../types';
import { orderIdsOf } from './cancel-for-close';
import { closeAndCancel } from './close';
import { reversePosition } from './reverse';

/** Does this account's share of a group's close, reversal or cancellation, that of one order alone with `orderId`. */
export async function manageGrouped(
  core: Core,
  active: Active,
  action: ContractAction,
  orderId?: number,
): Promise<ActionResult> {
  const closes = action === 'flatten';
  const ready = () => (closes ? mayExit(core) : available(core))?.scope;
  if (!ready()) await refreshInventory(core);
  const scope = ready();
  if (!scope || !active()) return refused('Compte VevozudU indisponible ou sélection modifiée.');

  function requireActive(): void {
    if (!active()) throw new Error(selectionChanged);
  }
  async function readActive(turn: Turn): Promise<ZirivezInventory> {
    const read = await readFor(turn);
    requireActive();
    return read;
  }
  if (closes)
    // The trader's own wish, wherever the chart goes meanwhile.
    return runExit(core, scope, turn => closeAndCancel(turn, { kind: 'trader', requireActive() {} }));

  const turn = newTurn(core, scope);
  if (action === 'reverse') {
    const approval: EntryApproval = {};
    // After a review it is still the position first read that must be there.
    let first: ZirivezInventory | undefined;
    return runEntry(turn, approval, async () => {
      const read = await readActive(turn);
      first ??= read;
      const { text, isFlat } = onThisContract(core, scope.contract.id);
      return first.position
        ? reversePosition(turn, approval, first.position, read, active)
        : { text: isFlat ? 'Compte à plat.' : `Position à plat${text}` };
    });
  }
  const concerned = (ids: Iterable<number>) => [...ids].filter(id => orderId === undefined || id === orderId);
  const placed = placedLately(core, scope.contract.id);
  async function cancel() {
    const listed = orderIdsOf(await readActive(turn));
    for (const id of concerned(new Set([...listed, ...placed]))) {
      requireActive();
      await cancelledOrGone(cancelOrder(turn, id));
    }
    // Only the lists as they come confirm it.
    const left = concerned(orderIdsOf(await readOpen(core, turn.scope, turn.signal))).length;
    return {
      text: left ? 'Annulation demandée · ordres encore visibles sur VevozudU.' : 'Annulations confirmées.',
    };
  }
  return runChange(turn, cancel, true);
}
