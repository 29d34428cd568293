import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { exitSide, remainingSize, sameLocalPosition } from '../records';
import type { ContractGuard } from './guard';

/** For how many ms the orders may be yet to follow the position. */
const adjustTime = 3000;

/** The contracts that resting exits may take off. A target and its stop cancel each other. */
function restingExits(orders: readonly ZirivezOrder[], position: ZirivezPosition): number {
  const sum = (types: readonly number[]) =>
    orders
      .filter(({ side, type }) => side === exitSide(position) && types.includes(type))
      .reduce((total, order) => total + remainingSize(order), 0);
  return Math.max(sum([1]), sum([3, 4, 5]));
}

/** Notes since when a position that has become smaller has exits for more than is left of it. */
export function followExcess(
  guard: ContractGuard,
  position: ZirivezPosition | undefined,
  orders: readonly ZirivezOrder[],
): void {
  const { held, excessSince } = guard;
  const isSame = sameLocalPosition(held, position);
  const isReduced = isSame && (excessSince !== undefined || position!.size < held!.size);
  const isExcess = isReduced && restingExits(orders, position!) > position!.size;
  guard.excessSince = isExcess ? (excessSince ?? performance.now()) : undefined;
}

/** Exits that rest for more than the position would open the other side. */
export const hasExcess = ({ excessSince }: ContractGuard): boolean =>
  excessSince !== undefined && performance.now() - excessSince >= adjustTime;
