import type { StorageArea } from '../../../shell/host';
import { createSharedValue } from '../../../shell/shared-value';
import { fieldsOf } from '../../../shell/values/records';
import { sameJson } from '../../../shell/values/same-json';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { exitSide, positionOn, remainingSize, sameLocalPosition } from '../records';
import type { ZirivezInventory } from '../types';
import type { ContractGuard } from './guard';

/** For how many ms the orders may be yet to follow the position. */
const adjustTime = 3000;

/** A position as it was when its resting exits last fitted it. */
interface FittedPosition extends ZirivezPosition {
  /** It has become smaller since, and its exits haven't followed. */
  isExceeded?: boolean;
}

/** The open positions of each account. */
type FittedPositions = Readonly<Record<string, readonly FittedPosition[] | undefined>>;

/** The contracts that resting exits may take off. A target and its stop cancel each other. */
function restingExits(orders: readonly ZirivezOrder[], position: ZirivezPosition): number {
  const sum = (types: readonly number[]) =>
    orders
      .filter(
        ({ contractId, side, type }) =>
          contractId === position.contractId && side === exitSide(position) && types.includes(type),
      )
      .reduce((total, order) => total + remainingSize(order), 0);
  return Math.max(sum([1]), sum([3, 4, 5]));
}

/** Takes a read. An order that is larger than a whole position is to turn it: only what a part has left is exceeded. */
function withRead(
  before: readonly FittedPosition[],
  { accountPositions, accountOrders }: ZirivezInventory,
): FittedPosition[] {
  return accountPositions
    .filter(position => positionOn([position], position.contractId))
    .map(position => {
      const fitted = before.find(known => sameLocalPosition(known, position));
      const isReduced = fitted !== undefined && position.size < fitted.size;
      return isReduced && restingExits(accountOrders, position) > position.size
        ? { ...fitted, isExceeded: true }
        : position;
    });
}

/**
 * Follows the positions of which a part has left, and whose exits rest for more than is left of them. All windows know
 * of them, and the next start: it never saw the position larger.
 */
export function followExcess(area: StorageArea, key: string) {
  const guarded = new Map<number, ReadonlyMap<string, ContractGuard>>();
  const shared = createSharedValue(area, key, stored => fieldsOf(stored) as FittedPositions, look);
  void shared.load().catch(() => {});

  function look(): void {
    for (const [account, guards] of guarded)
      for (const guard of guards.values()) {
        const position = shared.value[account]?.find(({ contractId }) => contractId === guard.contractId);
        guard.excessSince = position?.isExceeded ? (guard.excessSince ?? performance.now()) : undefined;
      }
  }

  return {
    /** Takes a read of an account. */
    observe(account: number, guards: ReadonlyMap<string, ContractGuard>, read: ZirivezInventory): void {
      function update(all: FittedPositions): FittedPositions {
        const before = all[account] ?? [];
        const after = withRead(before, read);
        return sameJson(before, after) ? all : { ...all, [account]: after };
      }
      guarded.set(account, guards);
      if (update(shared.value) === shared.value) look();
      else shared.change(update);
    },
    /** The accounts that must be read until their exits fit. */
    accounts: (): number[] =>
      Object.keys(shared.value)
        .filter(account => shared.value[account]?.some(({ isExceeded }) => isExceeded))
        .map(Number),
  };
}

/** What follows the exits of all accounts. */
export type ExcessExits = ReturnType<typeof followExcess>;

/** Exits that rest for more than the position would open the other side. */
export const hasExcess = ({ excessSince }: ContractGuard): boolean =>
  excessSince !== undefined && performance.now() - excessSince >= adjustTime;
