import type { StorageArea } from '../../../shell/host';
import { createSharedValue } from '../../../shell/shared-value';
import { steadyNow } from '../../../shell/steady-clock';
import { fieldsOf, isRecord } from '../../../shell/values/records';
import { sameJson } from '../../../shell/values/same-json';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { exitSide, positionOn, remainingSize, sameLocalPosition } from '../records';
import type { ZirivezInventory } from '../types';
import type { ContractGuard } from './guard';

/** For how many ms the orders may be yet to follow the position. */
const adjustTime = 3000;

/** A position as it was last read. */
interface SeenPosition extends ZirivezPosition {
  /** A part of it has left, and its exits haven't followed. */
  isExceeded?: boolean;
}

/** The open positions of an account, and when the first read began that has shown them so, by the steady clock. */
interface SeenAccount {
  begun: number;
  positions: readonly SeenPosition[];
}

type SeenAccounts = Readonly<Record<string, SeenAccount | undefined>>;

const isSeen = (stored: unknown): stored is SeenAccount =>
  isRecord(stored) &&
  typeof stored.begun === 'number' &&
  Array.isArray(stored.positions) &&
  stored.positions.every(
    position =>
      isRecord(position) && typeof position.contractId === 'string' && typeof position.size === 'number',
  );

const parse = (stored: unknown): SeenAccounts =>
  Object.fromEntries(
    Object.entries(fieldsOf(stored)).flatMap(([account, seen]) => (isSeen(seen) ? [[account, seen]] : [])),
  );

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
  before: readonly SeenPosition[],
  { accountPositions, accountOrders }: ZirivezInventory,
): SeenPosition[] {
  return accountPositions
    .filter(position => positionOn([position], position.contractId))
    .map(position => {
      const known = before.find(seen => sameLocalPosition(seen, position));
      const isReduced = known !== undefined && (known.isExceeded || position.size < known.size);
      return isReduced && restingExits(accountOrders, position) > position.size
        ? { ...position, isExceeded: true }
        : position;
    });
}

/**
 * Follows the positions of which a part has left, and whose exits rest for more than is left of them. All windows know
 * of them, and the next start: it never saw the position larger.
 */
export function followExcess(area: StorageArea, key: string) {
  const guarded = new Map<number, ReadonlyMap<string, ContractGuard>>();
  const shared = createSharedValue(area, key, parse, look);
  void shared.load().catch(() => {});

  function look(): void {
    for (const [account, guards] of guarded)
      for (const guard of guards.values()) {
        const position = shared.value[account]?.positions.find(
          ({ contractId }) => contractId === guard.contractId,
        );
        guard.excessSince = position?.isExceeded ? (guard.excessSince ?? performance.now()) : undefined;
      }
  }

  return {
    /** Takes a read of an account that began at `begun` of the steady clock. */
    observe(
      account: number,
      guards: ReadonlyMap<string, ContractGuard>,
      read: ZirivezInventory,
      begun: number,
    ): void {
      function update(all: SeenAccounts): SeenAccounts {
        const { begun: last = 0, positions: before = [] } = all[account] ?? {};
        // Another window may have waited less for a newer one. A time to come is of a clock that was set back since.
        if (begun < last && last <= steadyNow()) return all;
        const positions = withRead(before, read);
        return sameJson(before, positions) ? all : { ...all, [account]: { begun, positions } };
      }
      guarded.set(account, guards);
      if (update(shared.value) === shared.value) look();
      else shared.change(update);
    },
    /** The trader knows of the exits: they are told again when a further part of the position has left. */
    accept(account: number, contractId: string): void {
      const known = (position: SeenPosition) =>
        position.contractId === contractId ? { ...position, isExceeded: undefined } : position;
      shared.change(all => {
        const seen = all[account];
        return seen ? { ...all, [account]: { ...seen, positions: seen.positions.map(known) } } : all;
      });
    },
    /** The accounts that must be read until their exits fit, and once by each page: a part may have left before it. */
    accounts: (): number[] =>
      Object.entries(shared.value)
        .map(([account, seen]) => ({ account: Number(account), positions: seen?.positions ?? [] }))
        .filter(
          ({ account, positions }) =>
            positions.some(({ isExceeded }) => isExceeded) || (positions.length > 0 && !guarded.has(account)),
        )
        .map(({ account }) => account),
  };
}

/** What follows the exits of all accounts. */
export type ExcessExits = ReturnType<typeof followExcess>;

/** Exits that rest for more than the position would open the other side. */
export const hasExcess = ({ excessSince }: ContractGuard): boolean =>
  excessSince !== undefined && performance.now() - excessSince >= adjustTime;
