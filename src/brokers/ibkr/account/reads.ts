import { steadyNow } from '../../../shell/steady-clock';
import { type IbkrRelaySnapshot, isListed, type TwsMode } from '../snapshot';
import { ibkrAge } from '../times';
import { withAwayAccounts } from './away';
import { withEarlierDetails } from './read-snapshot';

/** One read of the accounts, named as it begins: answers may overtake each other. */
export interface AccountRead {
  number: number;
  /** By the steady clock. */
  begun: number;
}

/** Since when a position has been on its side. */
interface Standing {
  side: number;
  since: number;
}

/** Keeps the newest snapshot of the accounts, what it can know of, and since when each position stands. */
export function createAccountReads() {
  let snapshot: IbkrRelaySnapshot | undefined;
  let last = 0;
  let accepted: AccountRead = { number: 0, begun: Number.NEGATIVE_INFINITY };
  /** By account, the last read that began before its last order had been answered. */
  const writtenAt = new Map<string, number>();
  /** When the last read began that has shown what an account holds. */
  const shownAt = new Map<string, number>();
  /** They outlast a relay with its code, but not a change of TWS's mode, which has other positions. */
  let standings: { mode?: TwsMode; times: Map<string, Standing> } = { times: new Map() };

  function followPositions({ connected, positionsReady, positions, mode }: IbkrRelaySnapshot): void {
    if (!connected || !positionsReady || !Array.isArray(positions)) return;
    const known = standings.mode === mode ? standings.times : new Map<string, never>();
    const times = positions.flatMap(({ account, conId, quantity }): [string, Standing][] => {
      if (!quantity) return [];
      const key = `${account}:${conId}`;
      const side = Math.sign(quantity);
      const before = known.get(key);
      return [[key, before?.side === side ? before : { side, since: Date.now() }]];
    });
    standings = { mode, times: new Map(times) };
  }

  /** The snapshot knows of every order that this window sent for the account. */
  const knowsOrders = (account: string): boolean => accepted.number > (writtenAt.get(account) ?? 0);

  return {
    begin: (): AccountRead => ({ number: ++last, begun: steadyNow() }),
    /** Takes the answer of a read; false when a later one has overtaken it. */
    accept(next: IbkrRelaySnapshot, read: AccountRead): boolean {
      if (read.number < accepted.number) return false;
      accepted = read;
      const known = withAwayAccounts(next, snapshot);
      followPositions(known);
      if (next.connected && next.positionsReady && next.ordersReady)
        for (const account of next.accounts) shownAt.set(account, read.begun);
      snapshot = withEarlierDetails(known, snapshot);
      return true;
    },
    /** Drops the snapshot: it is of another relay. */
    forget(): void {
      snapshot = undefined;
    },
    /** The last snapshot, whether or not the relay still answers. */
    snapshot: () => snapshot,
    /** An order of the account has been answered, or never will be: what was read before doesn't know of it. */
    written: (account: string): void => void writtenAt.set(account, last),
    /** The snapshot is young enough to trade on. */
    isRecent: (): boolean => steadyNow() - accepted.begun < ibkrAge.snapshot,
    /** The snapshot was asked for after a moment of the steady clock, and shows what the account holds. */
    isReadSince: (moment: number, account: string): boolean =>
      accepted.begun > moment && snapshot?.positionsReady === true && isListed(snapshot, account),
    /** The snapshot is young, and knows of every order that this window sent for the account. */
    isFresh: (account: string): boolean =>
      steadyNow() - accepted.begun <= ibkrAge.directSnapshot && knowsOrders(account),
    knowsOrders,
    /** When the read of the snapshot began, by the steady clock. */
    lastRead: () => accepted.begun,
    /** When the last read began that has shown what an account holds, by the steady clock; 0 when none has. */
    lastShown: (account: string): number => shownAt.get(account) ?? 0,
    /** Since when the open position of a contract has been on its side. */
    positionTime: (account: string, conId: number) => standings.times.get(`${account}:${conId}`)?.since,
  };
}
