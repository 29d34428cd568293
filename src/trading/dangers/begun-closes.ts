import type { StorageArea } from '../../shell/host';
import { createPastMoments } from '../../shell/past-moments';
import { createSharedValue } from '../../shell/shared-value';
import { steadyNow } from '../../shell/steady-clock';
import { isRecord, readFields } from '../../shell/values/records';
import { type ContractHolding, type HeldOrder, stoppedContracts } from './contract-holding';

/** A position whose stops are being cancelled ahead of its close. */
export interface BegunClose {
  account: string;
  contract: number | string;
  /** The account and the contract in words. */
  about: string;
  /** 1 for a long position, -1 for a short one. */
  side: number;
  /** The contracts that had a stop. */
  stopped: number;
  /** When it began. */
  at: number;
  /** The orders that were there before a part of the position left. */
  orders?: readonly HeldOrder['id'][];
}

/** What is left of a time of grace in ms that began with a close: a new window has no reason to wait all of it. */
export const graceLeft = ({ at }: BegunClose, grace: number): number =>
  Math.min(grace, Math.max(0, at + grace - steadyNow()));

/** Whether a position is without a stop that it had before a close began. */
export function lacksStop({ side, stopped }: BegunClose, held: ContractHolding): boolean {
  const left = (held.position?.quantity ?? 0) * side;
  return left > 0 && stoppedContracts(held) < Math.min(stopped, left);
}

/** The last one of each contract. */
type Closes = Readonly<Record<string, BegunClose | undefined>>;

const nameOf = ({ account, contract }: Pick<BegunClose, 'account' | 'contract'>) => `${account}:${contract}`;

const isClose = (stored: unknown): stored is BegunClose =>
  isRecord(stored) &&
  typeof stored.account === 'string' &&
  typeof stored.about === 'string' &&
  [stored.side, stored.stopped, stored.at].every(Number.isFinite) &&
  (stored.orders === undefined || Array.isArray(stored.orders));

/**
 * Tells every window, and the next start, which closes have begun: the window that cancels the stops may end before its
 * close leaves. `watch` begins to look after one, until the position is closed or has a stop again.
 */
export function createBegunCloses(area: StorageArea, key: string, watch: (close: BegunClose) => void) {
  /** When the last one that is watched here began, by its name. */
  const watched = new Map<string, number>();
  const past = createPastMoments();
  const parse = (stored: unknown): Closes =>
    readFields(stored, (close, name) =>
      isClose(close) && nameOf(close) === name ? { ...close, at: past(close.at) } : undefined,
    );
  const shared = createSharedValue(area, key, parse, hear);
  function hear(): void {
    for (const [name, close] of Object.entries(shared.value)) {
      if (!close || watched.get(name) === close.at) continue;
      watched.set(name, close.at);
      watch(close);
    }
  }
  void shared.load().catch(() => {});

  /** No window has seen its end. */
  const stands = (close: BegunClose): boolean => shared.value[nameOf(close)]?.at === close.at;
  return {
    stands,
    /** Has all windows watch a close. */
    begin(given: Omit<BegunClose, 'at'>): BegunClose {
      const before = shared.value[nameOf(given)];
      // A close that failed may have taken some of the stops already.
      const stopped = Math.max(given.stopped, before?.side === given.side ? before.stopped : 0);
      const close = { ...given, stopped, at: steadyNow() };
      shared.change(all => ({ ...all, [nameOf(close)]: close }));
      return close;
    },
    /** Ends the watch in all windows. */
    end(close: BegunClose): void {
      if (stands(close))
        shared.change(({ [nameOf(close)]: last, ...others }) =>
          last && last.at !== close.at ? { ...others, [nameOf(close)]: last } : others,
        );
    },
  };
}

/** The closes that have begun at a broker, in all windows. */
export type BegunCloses = ReturnType<typeof createBegunCloses>;
