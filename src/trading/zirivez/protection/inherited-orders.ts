import type { ZirivezTrade } from '../../types';
import { signedFill, signedSize } from '../records';
import type { ContractGuard } from './guard';
import { leftOrderFilled } from './left-orders';

const dateOf = ({ creationTimestamp }: { creationTimestamp?: string }) => Date.parse(creationTimestamp ?? '');

/** The execution that opened what is held now, and the one before it, which ended another position. */
function lastOpening(fills: readonly ZirivezTrade[]): ZirivezTrade[] {
  let held = 0;
  let opening: ZirivezTrade[] = [];
  for (const [index, fill] of fills.entries()) {
    if (!held) opening = fills.slice(Math.max(0, index - 1), index + 1);
    held += signedFill(fill);
  }
  return opening;
}

/**
 * Takes over what an earlier page has seen a position leave behind. On a flat contract these are the orders older than
 * its last execution; one that has filled since, with nobody there, has opened the position. Looked for once, as soon
 * as the lists and the day's executions are known.
 */
export function inheritLeftOrders(guard: ContractGuard, executions: readonly ZirivezTrade[]): void {
  const { contractId, held, working } = guard;
  if (guard.isSurveyed || !working) return;
  const fills = executions
    .filter(fill => fill.contractId === contractId && !fill.voided)
    .sort((a, b) => dateOf(a) - dateOf(b) || a.id - b.id);
  const isFlat = !held && !working.length;
  // The executions come later than the lists at a start, and ahead of them afterwards.
  const isKnown =
    fills.length > 0 && fills.reduce((sum, fill) => sum + signedFill(fill), 0) === signedSize(held);
  if (!isFlat && !isKnown) return;
  guard.isSurveyed = true;
  if (isFlat) return;
  if (held) {
    // Orders are numbered as they come: this one was there before the last position ended.
    const [ending, opening] = lastOpening(fills);
    if (opening && opening.orderId < ending.orderId) leftOrderFilled(guard, held, Date.now());
    return;
  }
  const left = working.filter(order => dateOf(order) < dateOf(fills.at(-1)!));
  if (left.length) guard.left ??= { orders: new Map(left.map(({ id, side }) => [id, { side }])) };
}
