import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { isOwnTag } from '../orders/wire';
import { sameLocalPosition } from '../records';
import { type ContractGuard, type Exposure, exposed, type ToldOrder } from './guard';
import { stopCoverage } from './protection';

/** An order that a position has left behind has opened the next: nobody may know of it, even when a stop covers it. */
export function leftOrderFilled(
  guard: ContractGuard,
  position: ZirivezPosition,
  now: number,
  { cause = 'leftover', doubtful = false }: Partial<Pick<Exposure, 'cause' | 'doubtful'>> = {},
): void {
  const covered = !doubtful && stopCoverage(guard.working ?? [], position) >= position.size;
  // What is known of the position before tells nothing of this one.
  if (!sameLocalPosition(guard.exposure?.position, position))
    guard.exposure = exposed(cause, position, now, { covered, doubtful });
  guard.reopened = position;
  guard.explained = position;
}

/** VevozudU has told of an order: it works, or is over. */
export function hearOfOrder(guard: ContractGuard, order: ZirivezOrder): void {
  guard.toldOrders ??= new Map();
  guard.toldOrders.set(order.id, { order, at: performance.now() });
}

const toldOf = (guard: ContractGuard | undefined) => [...(guard?.toldOrders?.values() ?? [])];

/** The orders of a contract that work by VevozudU's word. */
export const workingOrders = (guard: ContractGuard | undefined): ToldOrder[] =>
  toldOf(guard).filter(({ order }) => order.status === 1);

/**
 * How many close requests since a moment are over by VevozudU's word: a Market order without a tag of this extension comes
 * from one.
 */
export const endedCloses = (guard: ContractGuard | undefined, since: number): number =>
  toldOf(guard).filter(
    ({ order: { status, type, customTag, creationTimestamp } }) =>
      status !== 1 && type === 2 && !isOwnTag(customTag) && Date.parse(creationTimestamp ?? '') >= since,
  ).length;
