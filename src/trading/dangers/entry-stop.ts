import type { StorageArea } from '../../shell/host';
import { createPastMoments } from '../../shell/past-moments';
import { createSharedValue } from '../../shell/shared-value';
import { steadyNow } from '../../shell/steady-clock';
import { isRecord } from '../../shell/values/records';
import { after } from '../../shell/worker-clock';
import type { AccountKey } from '../accounts/account-key';
import {
  type ContractHolding,
  freeContracts,
  type HeldOrder,
  remainingOf,
  stoppedContracts,
} from './contract-holding';
import type { Dangers } from './dangers';

/** An entry that the broker has taken together with a stop. */
export interface StoppedEntry {
  account: AccountKey;
  contract: string;
  /** The account and the contract in words. */
  about: string;
  /** 1 for a purchase, -1 for a sale. */
  side: number;
  id: HeldOrder['id'];
  /** When it was known to be taken, by the steady clock. */
  at: number;
}

/** What has become of an order. */
export type Fate = 'works' | 'filled' | 'cancelled' | 'refused';

/** What the broker says of an entry, and of the stops on the other side of its contract that have come since. */
export interface EntryFates {
  entry?: Fate;
  stops: readonly Fate[];
}

/** What a window knows of the accounts, and can ask. */
export interface EntryReads {
  /** As the last good read has shown it. */
  held(account: AccountKey, contract: string): ContractHolding;
  /** A read that began after this moment of the steady clock has shown the account. */
  isReadSince(account: AccountKey, moment: number): boolean;
  /** Has the account read now. */
  read(account: AccountKey): Promise<unknown>;
  fates(entry: StoppedEntry): Promise<EntryFates>;
}

/** How far an entry has come, in the eyes of this window. */
interface Course {
  /** Since when it no longer waits for its fill. */
  filledAt?: number;
  wasOpen?: boolean;
  /** When the broker is asked why its position has no stop. */
  askAt?: number;
  /** The ms that it was given since it last couldn't tell. */
  waited?: number;
  /** The broker has refused its stop, or never had one. */
  isLost?: boolean;
}

/**
 * For how many ms a position may be without the stop of its entry: a close may be on its way, or the lists are late. The
 * answer is there by the second look at the dangers, one of which comes each second.
 */
const gap = 1700;
/** The ms until a broker that couldn't tell is asked again. They double each time: it may be limiting requests. */
const firstWait = 3000;
const longestWait = 60_000;
/** The position and its stop show within so many ms after the fill. */
const showTime = 30_000;
/** After so many ms an entry that no window has followed to its end explains no position any more. */
const memory = 86_400_000;

const nameOf = ({ account, id }: Pick<StoppedEntry, 'account' | 'id'>) => `${account} ${id}`;

const isEntry = (stored: unknown): stored is StoppedEntry =>
  isRecord(stored) &&
  [stored.account, stored.contract, stored.about].every(text => typeof text === 'string') &&
  [stored.side, stored.at].every(Number.isFinite) &&
  stored.id !== undefined;

/** Whether an entry has lost its stop by nobody's wish; nothing while the broker can't tell yet. */
function isStopLost({ entry, stops }: EntryFates): boolean | undefined {
  if (entry === 'cancelled' || entry === 'refused') return false;
  if (stops.includes('refused')) return true;
  if (stops.some(fate => fate !== 'works')) return false;
  return entry === 'filled' && !stops.length ? true : undefined;
}

/**
 * Has a line tell of a position that stands without the stop of its entry, since the broker has refused that. All windows
 * follow the entries, and so does the next start.
 */
export function followEntryStops(
  area: StorageArea,
  key: string,
  { watch }: Pick<Dangers, 'watch'>,
  reads: EntryReads,
) {
  const courses = new Map<string, Course>();
  const past = createPastMoments();
  const parse = (stored: unknown): readonly StoppedEntry[] =>
    (Array.isArray(stored) ? stored.filter(isEntry) : [])
      .map(entry => ({ ...entry, at: past(entry.at) }))
      .filter(({ at }) => steadyNow() - at < memory);
  const shared = createSharedValue(area, key, parse, hear);
  const isLost = (entry: StoppedEntry) => courses.get(nameOf(entry))?.isLost === true;

  function end(entry: StoppedEntry): void {
    const isOther = (other: StoppedEntry) => nameOf(other) !== nameOf(entry);
    void shared.change(all => (all.every(isOther) ? all : all.filter(isOther)));
  }

  async function ask(entry: StoppedEntry, course: Course): Promise<void> {
    course.askAt = Number.POSITIVE_INFINITY;
    // The last read may be older than what the trader has done since.
    const [fates] = await Promise.all([reads.fates(entry).catch(() => undefined), reads.read(entry.account)]);
    course.isLost = fates && isStopLost(fates);
    course.waited = course.waited ? Math.min(2 * course.waited, longestWait) : firstWait;
    course.askAt = steadyNow() + course.waited;
    if (course.isLost) follow(entry);
    else if (course.isLost === false) end(entry);
  }

  /** Looks at what the last read shows. True while the position stands without the stop that was refused. */
  function isBare(entry: StoppedEntry): boolean {
    const { account, contract, side, id, at } = entry;
    const course = courses.get(nameOf(entry))!;
    const holding = reads.held(account, contract);
    const own = holding.orders.find(order => order.id === id);
    if (!reads.isReadSince(account, at) || (own && remainingOf(own) === own.quantity)) {
      course.filledAt = undefined;
      return false;
    }
    const now = steadyNow();
    course.filledAt ??= now;
    const isOpen = (holding.position?.quantity ?? 0) * side > 0;
    const hasEnded = course.wasOpen && !isOpen;
    course.wasOpen ||= isOpen;
    if (!isOpen || stoppedContracts(holding)) {
      course.askAt = course.waited = undefined;
      // What becomes of the next stop is the trader's wish.
      // All windows follow it: an old read of this one must not end the line of another.
      const isShown = reads.isReadSince(account, course.filledAt + showTime);
      if (course.isLost || hasEnded || isShown) end(entry);
      return false;
    }
    // A stop that was touched may wait for its fill as a Market order.
    if (!course.isLost && freeContracts(holding) > 0) {
      if (!course.askAt) after(gap, () => follow(entry));
      course.askAt ??= now + gap;
      if (now >= course.askAt) void ask(entry, course);
    }
    return course.isLost === true;
  }

  function follow({ account, contract, about }: StoppedEntry): void {
    const entries = () =>
      shared.value.filter(entry => entry.account === account && entry.contract === contract);
    watch(
      {
        account,
        name: `entry stop ${contract}`,
        text: `${about} · Position SANS STOP : le SL de son entrée n’est pas en place. Ferme-la ou protège-la.`,
        stands: () => entries().filter(isBare).length > 0,
        isComing: () => entries().length > 0,
        isNews: true,
        ended() {
          for (const entry of entries().filter(isLost)) end(entry);
          // Others may have yet to fill.
          const [next] = entries();
          if (next) follow(next);
        },
      },
      0,
    );
  }

  function hear(): void {
    for (const entry of shared.value) {
      if (courses.has(nameOf(entry))) continue;
      courses.set(nameOf(entry), {});
      follow(entry);
    }
  }
  void shared.load().catch(() => {});
  return {
    /** The broker has taken an entry. */
    taken: (entry: StoppedEntry): void => void shared.change(all => [...all, entry]),
    /** The broker tells by itself that it has refused the stop of an entry. True when that leaves a position bare. */
    refused({ account, id }: Pick<StoppedEntry, 'account' | 'id'>): boolean {
      const entry = shared.value.find(other => other.account === account && other.id === id);
      const course = entry && courses.get(nameOf(entry));
      // While others of its stops work, it is followed until the last has gone.
      if (!course || stoppedContracts(reads.held(account, entry.contract))) return false;
      course.isLost = true;
      const isTold = isBare(entry);
      if (isTold) follow(entry);
      return isTold;
    },
  };
}

/** The entries of a broker that came with a stop. */
export type EntryStops = ReturnType<typeof followEntryStops>;
