import { ibkrDatedMicroRoot, ibkrFutureMonth } from '../../../feeds/relays/ibkr-contracts';
import { equityConId } from '../../../feeds/relays/ibkr-equities';
import { RelayError } from '../../../feeds/relays/relay-error';
import { leadIndexMonth } from '../../../market-time/time/lead-month';
import { steadyNow } from '../../../shell/steady-clock';
import { type IbkrRelaySnapshot, isListed, relayFuture, type TwsMode } from '../snapshot';
import { ibkrAge } from '../times';
import { askIbkr } from '../transport';

/** The account that a read details, and the instrument that it quotes. */
export interface Subject {
  account?: string;
  instrument?: string;
}

function queryFor({ account, instrument: symbol }: Subject, known: IbkrRelaySnapshot | undefined) {
  const now = Date.now();
  const month = leadIndexMonth(now);
  const query: Record<string, string | undefined> = { month, account };
  if (!symbol) return query;
  if (equityConId(symbol) !== undefined || ibkrDatedMicroRoot(symbol))
    query.chartSymbol = symbol.toUpperCase();
  const chartMonth = ibkrFutureMonth(symbol, now);
  if (chartMonth && chartMonth !== month) query.chartMonth = chartMonth;
  if (chartMonth && account)
    query.chartSymbol = relayFuture(known, symbol, now)?.symbol ?? symbol.toUpperCase();
  return query;
}

/** Asks the relay for its accounts. `known` is the last snapshot, which names the contracts. */
export async function readSnapshot(
  code: string,
  subject: Subject = {},
  known?: IbkrRelaySnapshot,
): Promise<IbkrRelaySnapshot> {
  const query = queryFor(subject, known);
  const reply = await askIbkr<IbkrRelaySnapshot>({ path: '/ibkr-account', query, code });
  if (!Array.isArray(reply.accounts)) throw new RelayError('Liste de comptes IBKR invalide.');
  return reply as IbkrRelaySnapshot;
}

/**
 * A snapshot with what it doesn't tell, as it was last read: an account that TWS no longer lists is neither flat nor
 * gone. Another mode of TWS has other accounts.
 */
export function withAwayAccounts(
  next: IbkrRelaySnapshot,
  before: IbkrRelaySnapshot | undefined,
): IbkrRelaySnapshot {
  if (!before || before.mode !== next.mode) return next;
  const away = new Set(before.accounts.filter(id => !next.accounts.includes(id)));
  const isReady = next.positionsReady && next.ordersReady;
  if (!away.size && isReady) return next;
  function rowsOf<Row extends { account: string }>(
    now: Row[] = [],
    earlier: Row[] = [],
    isTold = false,
  ): Row[] {
    const isNews = ({ account }: Row) => isTold && !away.has(account);
    return [...now.filter(isNews), ...earlier.filter(row => !isNews(row))];
  }
  // An order that is judged by old lists must not pass for one that knows the account.
  const revisions = Object.entries(next.revisions ?? {}).filter(([id]) => isReady && !away.has(id));
  // Without TWS its relay may name no contract either, and an exit could then not even be asked for.
  const { month, contracts, chartMonth, chartContracts } = next.connected ? next : { ...before, ...next };
  return {
    ...next,
    ...{ month, contracts, chartMonth, chartContracts },
    away,
    revisions: Object.fromEntries(revisions),
    // In the order that the trader knows.
    accounts: [...new Set([...before.accounts, ...next.accounts])],
    positions: rowsOf(next.positions, before.positions, next.positionsReady),
    orders: rowsOf(next.orders, before.orders, next.ordersReady),
  };
}

/** Since when a position has been on its side. */
interface Standing {
  side: number;
  since: number;
}

/** Keeps the newest snapshot of the accounts, what it can know of, and since when each position stands. */
export function createAccountReads() {
  let snapshot: IbkrRelaySnapshot | undefined;
  /** Reads are numbered as they begin: their answers may overtake each other. */
  let last = 0;
  /** The read of the snapshot, with its begin by the steady clock. */
  let accepted = { number: 0, begun: Number.NEGATIVE_INFINITY };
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
    /** Reads the accounts now. What comes back takes the answer; false when a later one has overtaken it. */
    async read(code: string, subject: Subject) {
      const own = { number: ++last, begun: steadyNow() };
      const next = await readSnapshot(code, subject, snapshot);
      function take(): boolean {
        if (own.number < accepted.number) return false;
        accepted = own;
        const known = withAwayAccounts(next, snapshot);
        followPositions(known);
        if (next.connected && next.positionsReady && next.ordersReady)
          for (const account of next.accounts) shownAt.set(account, own.begun);
        // What earlier reads detailed holds as long as TWS is the same.
        const isSameTws = known.connected && snapshot?.mode === known.mode;
        const earlierDetails = new Map(isSameTws ? snapshot?.earlierDetails : []);
        if (known.accountDetail?.ready) earlierDetails.set(known.accountDetail.account, known.accountDetail);
        snapshot = { ...known, earlierDetails };
        return true;
      }
      return { next, take };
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
