import { failureOf } from '../../../feeds/relays/relay-error';
import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import { after } from '../../../shell/worker-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { askTwice } from '../../../trading/ask-twice';
import type { Active } from '../../venue/types';
import type { RithmicAccount, RithmicConnection } from '../connection';
import { rithmicMessage } from '../relay';
import {
  type RithmicAccountReply,
  type RithmicBalances,
  type RithmicOrder,
  type RithmicPosition,
  toOrder,
  toPosition,
} from '../rows';
import { rithmicAge, rithmicEvery, rithmicLate, rithmicPromise } from '../times';

/** The last read of an account. */
export interface RithmicSnapshot {
  /** It counts only while this relay serves the account. */
  port: number;
  /** When it came: by this computer's clock, and by the steady one. */
  time: number;
  came: number;
  /** When its lists and balances were asked for: by this computer's clock, and by the steady one. */
  asked: number;
  begun: number;
  positions: readonly RithmicPosition[];
  orders: readonly RithmicOrder[];
  balances?: RithmicBalances;
  /** The relay takes several tiers with one entry. */
  entryBrackets: boolean;
  positionsReady: boolean;
  ordersReady: boolean;
  /** A request has left since it was read: it is still shown, but qualifies no entry. */
  outdated?: boolean;
  /** Why the last read failed; the lists are then those of an earlier one. */
  error?: string;
  unreachable?: boolean;
}

/** The relays as trading reaches them. */
export type TradingConnection = Pick<
  RithmicConnection,
  'accounts' | 'relays' | 'snapshot' | 'mutate' | 'orders' | 'session'
>;

interface Read {
  port: number;
  done: Promise<RithmicSnapshot | undefined>;
}

/** The age of a snapshot. The one clock can be set, the other may stand still while the computer sleeps. */
const ageOf = ({ time, came }: Pick<RithmicSnapshot, 'time' | 'came'> = { time: 0, came: 0 }) =>
  Math.max(Math.abs(Date.now() - time), steadyNow() - came);

/** Both lists of a snapshot are known. */
export const hasLists = (snapshot: RithmicSnapshot | undefined): snapshot is RithmicSnapshot =>
  snapshot?.positionsReady === true && snapshot.ordersReady;

/** What a snapshot holds in one expiry. */
export const holding = (snapshot: RithmicSnapshot | undefined, expiry: string | undefined) => ({
  position: snapshot?.positions.find(({ conId }) => conId === expiry),
  orders: snapshot?.orders.filter(({ conId }) => conId === expiry) ?? [],
});

/** What a read gives, or nothing when it takes too long. */
export const inTime = (read: Promise<RithmicSnapshot | undefined>): Promise<RithmicSnapshot | undefined> =>
  Promise.race([read, pause(rithmicPromise.heldRead).then(() => undefined)]);

/** `active`, for as long as the same relay serves the account. */
export function onSameRelay(
  { account }: Pick<RithmicState, 'account'>,
  key: AccountKey,
  active: Active,
): Active {
  const port = account(key)?.port;
  return () => active() && account(key)?.port === port;
}

/** Keeps one snapshot for each Rithmic account. `update` hears of every change. */
export function createRithmicState(connection: TradingConnection, update: () => void) {
  const snapshots = new Map<AccountKey, RithmicSnapshot>();
  const reads = new Map<AccountKey, Read>();
  /** What the last reads have shown, oldest first. */
  const seen = new Map<AccountKey, RithmicSnapshot[]>();
  const account = (key: AccountKey | undefined): RithmicAccount | undefined =>
    connection.accounts().find(row => row.key === key);

  function read(key: AccountKey): RithmicSnapshot | undefined {
    const snapshot = snapshots.get(key);
    return snapshot?.port === account(key)?.port ? snapshot : undefined;
  }

  type Start = Pick<RithmicSnapshot, 'port' | 'asked' | 'begun'>;

  function taken(key: AccountKey, start: Start, reply: Partial<RithmicAccountReply>): RithmicSnapshot {
    const time = Date.now();
    const [positionsReady, ordersReady] = [reply.positions, reply.orders].map(Array.isArray);
    const before = read(key)?.positions ?? [];
    const held = positionsReady ? reply.positions!.filter(row => row.quantity) : [];
    const snapshot: RithmicSnapshot = {
      ...start,
      time,
      came: steadyNow(),
      positionsReady,
      ordersReady,
      positions: held.map(row => toPosition(key, row, before, time)),
      orders: ordersReady ? reply.orders!.map(row => toOrder(key, row)) : [],
      balances: reply.balances,
      entryBrackets: reply.entryBrackets === true,
    };
    const known = (seen.get(key) ?? []).filter(({ begun }) => begun > start.begun - rithmicAge.memory);
    // One that has been given up may still come, behind a newer one.
    if (positionsReady)
      seen.set(
        key,
        [...known, snapshot].sort((one, other) => one.begun - other.begun),
      );
    return snapshot;
  }

  const failed = (key: AccountKey, port: number, error: unknown): RithmicSnapshot => ({
    ...(read(key) ?? { asked: 0, begun: 0, positions: [], orders: [], entryBrackets: false }),
    port,
    time: Date.now(),
    came: steadyNow(),
    positionsReady: false,
    ordersReady: false,
    error: rithmicMessage(error, port),
    unreachable: failureOf(error).unreachable,
  });

  function ask(key: AccountKey) {
    const limit = new AbortController();
    const cancel = after(rithmicLate.read, () => limit.abort(new DOMException('', 'TimeoutError')));
    return askTwice(signal => connection.snapshot(key, signal), limit.signal).finally(cancel);
  }

  /** Reads an account, or joins the read under way. Gives nothing when that fails. */
  function refresh(key: AccountKey): Promise<RithmicSnapshot | undefined> {
    const port = account(key)?.port;
    if (port === undefined) return Promise.resolve(undefined);
    const running = reads.get(key);
    if (running?.port === port) return running.done;
    const start = { port, asked: Date.now(), begun: steadyNow() };
    const done: Read['done'] = ask(key)
      .then(reply => taken(key, start, reply))
      .catch(error => failed(key, port, error))
      .then(snapshot => {
        if (reads.get(key)?.done !== done) return reads.get(key)?.done ?? fresh(key);
        reads.delete(key);
        snapshots.set(key, snapshot);
        update();
        return fresh(key);
      });
    reads.set(key, { port, done });
    return done;
  }

  /** Reads an account anew: a read under way may be older than an order of another window. */
  function reread(key: AccountKey): Promise<RithmicSnapshot | undefined> {
    reads.delete(key);
    return refresh(key);
  }

  function fresh(key: AccountKey): RithmicSnapshot | undefined {
    const snapshot = read(key);
    return snapshot?.error || snapshot?.outdated || account(key)?.isAway ? undefined : snapshot;
  }

  return {
    account,
    read,
    refresh,
    reread,
    /** The last read, unless it failed or a request has left since. */
    fresh,
    /** What the reads have shown that began after a moment of the steady clock, oldest first. */
    since: (key: AccountKey, moment: number): readonly RithmicSnapshot[] =>
      (seen.get(key) ?? []).filter(({ begun }) => begun > moment),
    /** The last read, also a failed one, while it is young enough to be shown. */
    recent(key: AccountKey): RithmicSnapshot | undefined {
      const snapshot = read(key);
      return snapshot && ageOf(snapshot) <= rithmicAge.ready ? snapshot : undefined;
    },
    /** The last read failed or is too old to count, or the relay has lost the account since. */
    isUnread(key: AccountKey): boolean {
      const snapshot = read(key);
      const isOld = snapshot?.error !== undefined || ageOf(snapshot) > rithmicAge.ready;
      return snapshot !== undefined && (isOld || account(key)?.isAway === true);
    },
    ready(key: AccountKey): boolean {
      const snapshot = read(key);
      const { trading, isAway } = account(key) ?? {};
      return trading === true && !isAway && hasLists(snapshot) && ageOf(snapshot) <= rithmicAge.ready;
    },
    /** Reads those of the accounts whose turn it is. */
    watch(keys: readonly AccountKey[]): void {
      for (const key of keys) if (ageOf(read(key)) >= rithmicEvery.read) void refresh(key);
    },
    /** A request has ended: no read begun before counts any more. `orders` is what it is known to have left. */
    wrote(key: AccountKey, orders?: (before: readonly RithmicOrder[]) => RithmicOrder[]) {
      const snapshot = read(key);
      if (snapshot)
        snapshots.set(key, {
          ...snapshot,
          outdated: true,
          orders: orders?.(snapshot.orders) ?? snapshot.orders,
        });
      const done = reread(key);
      if (orders) update();
      return done;
    },
  };
}

/** The snapshots of the Rithmic accounts. */
export type RithmicState = ReturnType<typeof createRithmicState>;
