import type { IbkrRelaySnapshot } from '../snapshot';

interface AccountRow {
  account: string;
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
  function rowsOf<Row extends AccountRow>(now: Row[] = [], earlier: Row[] = [], isTold = false): Row[] {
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
