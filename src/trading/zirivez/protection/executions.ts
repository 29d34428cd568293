import type { ZirivezPosition, ZirivezTrade } from '../../types';
import { sameLocalPosition, signedFill, signedSize } from '../records';
import type { ContractGuard } from './guard';
import { leftOrderFilled } from './left-orders';

const dateOf = ({ creationTimestamp }: { creationTimestamp?: string }) => Date.parse(creationTimestamp ?? '');

/** The day's executions on a contract, oldest first; none while they don't add up to what is held. */
function fillsBehind(
  executions: readonly ZirivezTrade[],
  contractId: string,
  held: ZirivezPosition | undefined,
): ZirivezTrade[] {
  const fills = executions
    .filter(fill => fill.contractId === contractId && !fill.voided)
    .sort((a, b) => dateOf(a) - dateOf(b) || a.id - b.id);
  return fills.reduce((sum, fill) => sum + signedFill(fill), 0) === signedSize(held) ? fills : [];
}

/** The orders that ended the position before this one and opened this: the same when one has turned it. */
function lastOpening(fills: readonly ZirivezTrade[]): { ending?: number; opening?: number } {
  let held = 0;
  let found = {};
  for (const [index, fill] of fills.entries()) {
    const now = held + signedFill(fill);
    if (!held) found = { ending: fills[index - 1]?.orderId, opening: fill.orderId };
    else if (held * now < 0) found = { ending: fill.orderId, opening: fill.orderId };
    held = now;
  }
  return found;
}

/**
 * Finds by the day's executions what no read of this page has shown: the orders that a position has left behind, and the
 * position that one of them, or a target larger than its own, has opened.
 */
export function findLeftOrders(guard: ContractGuard, executions: readonly ZirivezTrade[]): void {
  const { contractId, held, working = [] } = guard;
  if (held ? sameLocalPosition(guard.explained, held) : guard.left || !working.length) return;
  // The executions come later than the lists at a start, and ahead of them afterwards.
  const fills = fillsBehind(executions, contractId, held);
  if (!fills.length) return;
  if (!held) {
    const left = working.filter(order => dateOf(order) < dateOf(fills.at(-1)!));
    if (left.length) guard.left = { orders: new Map(left.map(({ id, side }) => [id, { side }])) };
    return;
  }
  const { ending = Number.NaN, opening = Number.NaN } = lastOpening(fills);
  // Orders are numbered as they come: this one was there before the last position ended.
  const wasLeft = opening < ending;
  // What has turned the position may be a reversal, until the hub has told of a target or a stop.
  const isTurned = opening === ending;
  if (wasLeft || (isTurned && opening === guard.filledExit)) leftOrderFilled(guard, held, Date.now());
  else if (!isTurned) guard.explained = held;
}
