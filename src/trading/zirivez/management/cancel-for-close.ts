import { pause } from '../../../shell/abortable';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { knownOrders, lastKnown } from '../account/open-now';
import { cancelOrder } from '../orders/transmit';
import { type Turn, WriteFailure, writeCode } from '../orders/turn';
import { type ContractGuard, guardOf, stopWithdrawn } from '../protection/guard';
import { stopCoverage } from '../protection/protection';
import { accountName, closingOrders, positionOn } from '../records';
import type { ZirivezInventory } from '../types';

/** For how many ms a close that goes past its orders still waits for their cancellations. */
const cancelPatience = 1500;

/** The ids of the contract's open orders. */
export const orderIdsOf = ({ orders }: Pick<ZirivezInventory, 'orders'>): Set<number> =>
  new Set(orders.map(({ id }) => id));

/** What this page guards on a contract of the account. */
export function guardFor({ core, scope }: Pick<Turn, 'core' | 'scope'>, contractId: string): ContractGuard {
  const name = core.services.contractName(contractId);
  return guardOf(core.guards, contractId, `${accountName(scope.account)} · ${name}`);
}

/** The positions beside which an order is cancelled. */
type Beside = Pick<ZirivezInventory, 'accountPositions'>;

/** Cancels an order on the way to a close. If it is a stop, its position is watched until it is gone or protected. */
export async function cancelForClose(turn: Turn, order: ZirivezOrder, read: Beside): Promise<void> {
  const { id, contractId } = order;
  const position = positionOn(read.accountPositions, contractId);
  function withdrawn(sure: boolean): void {
    if (!position || !stopCoverage([order], position)) return;
    stopWithdrawn(guardFor(turn, contractId), position, { id, sure });
  }
  // A page that ends before the answer must know of it at its next start.
  withdrawn(false);
  turn.core.services.changed();
  try {
    await cancelOrder(turn, id);
    withdrawn(true);
  } catch (error) {
    // A refusal may be the answer to a repeat of a request that went through. An unknown order protects nothing.
    if (error instanceof WriteFailure) withdrawn(error.errorCode === 2);
    throw error;
  }
}

/** Cancels so many at a time: of those without a clear answer the reads must tell. A single one must be gone first. */
export async function cancelInBatches(turn: Turn, read: ZirivezInventory, size: number): Promise<void> {
  for (let first = 0; first < read.orders.length; first += size) {
    const batch = read.orders.slice(first, first + size);
    const answers = await Promise.allSettled(batch.map(order => cancelForClose(turn, order, read)));
    for (const answer of answers)
      if (answer.status === 'rejected' && ![2, size > 1 ? 4 : 2].includes(writeCode(answer.reason)!))
        throw answer.reason;
  }
}

/**
 * Cancels all at once, whatever the answers, and waits only a moment for them. Gives the orders that are left: their
 * cancellation wasn't accepted, or not in time.
 */
export async function cancelWhatever(
  turn: Turn,
  orders: readonly ZirivezOrder[],
  read: Beside,
): Promise<{ left: ReadonlySet<number>; failures: readonly unknown[] }> {
  const left = orderIdsOf({ orders: [...orders] });
  const failures: unknown[] = [];
  const cancelling = orders.map(order =>
    cancelForClose(turn, order, read).then(
      () => void left.delete(order.id),
      error => void failures.push(error),
    ),
  );
  if (orders.length) await Promise.race([Promise.all(cancelling), pause(cancelPatience)]);
  return { left: new Set(left), failures: [...failures] };
}

/** Cancels what works on the contract without a list that shows it yet. Gives what may still work. */
export async function cancelUnlisted(turn: Turn): Promise<{ id: number }[]> {
  const { core, scope } = turn;
  guardFor(turn, scope.contract.id).clearedAt = performance.now();
  const listed = orderIdsOf(lastKnown(core, scope.contract.id));
  const unlisted = knownOrders(core, scope.contract.id).filter(id => !listed.has(id));
  const answers = await Promise.allSettled(unlisted.map(id => cancelOrder(turn, id)));
  const mayWork = (answer: PromiseSettledResult<unknown>) =>
    answer.status === 'rejected' && writeCode(answer.reason) !== 2;
  return unlisted.filter((_, index) => mayWork(answers[index])).map(id => ({ id }));
}

/**
 * Cancels what is known to work on the contract, once its position is being closed. Gives what may still work. With
 * `follows` the position is left to another close, whose order stays.
 */
export async function cancelKnown(
  turn: Turn,
  position: ZirivezPosition | undefined,
  follows = false,
): Promise<{ id: number }[]> {
  const { core, scope } = turn;
  const known = lastKnown(core, scope.contract.id).orders;
  const closing = position && follows ? closingOrders(position, known) : [];
  const orders = known.filter(order => !closing.includes(order));
  const others = cancelUnlisted(turn);
  const { left } = await cancelWhatever(turn, orders, { accountPositions: position ? [position] : [] });
  return [...[...left].map(id => ({ id })), ...(await others)];
}
