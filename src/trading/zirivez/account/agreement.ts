import { positionPnl, zirivezTradeNet } from '../../open-pnl';
import { signedFill, signedSize } from '../records';
import { balanceLag, limitSleep } from '../times';
import type { SettledReadings } from '../types';
import { liveScope } from './availability';
import type { Connection, Core } from './state';

/** What an account has beside the day's executions. It stays the same all day, unless one reading is ahead of another. */
interface Carried {
  /** The day, and whether its executions are known. */
  day: string;
  money: string;
  contracts: string;
}

/** Whether balance, executions and positions tell of the same trades. */
export interface Agreement {
  /** What they carried when they agreed last, and how they were then. */
  carried: Carried;
  readings: Omit<SettledReadings, 'openPnl'>;
  /** What they say otherwise, since when, and how they were before. */
  doubt?: { carried: Carried; since: number; before: SettledReadings };
}

function carriedBy({ stats, view }: Connection): Carried {
  const trades = stats?.trades ?? [];
  const contracts = new Map<string, number>();
  const add = (id: string, size: number) => contracts.set(id, (contracts.get(id) ?? 0) + size);
  for (const position of view?.accountPositions ?? []) add(position.contractId, signedSize(position));
  for (const trade of trades) add(trade.contractId, -signedFill(trade));
  const made = trades.reduce((sum, trade) => sum + zirivezTradeNet(trade), 0);
  return {
    day: `${stats?.session} ${!!stats?.trades} ${!!view}`,
    money: ((stats?.balance ?? 0) - made).toFixed(2),
    contracts: JSON.stringify([...contracts].filter(([, size]) => size).sort()),
  };
}

function openPnlOf(core: Core, { scope }: Connection, { position }: Agreement['readings']) {
  const price = liveScope(core, scope)?.tradePrice;
  return position ? positionPnl(signedSize(position), position.averagePrice, price, scope.contract) : 0;
}

/**
 * Compares the readings after one of them has come. A close reaches balance, executions and positions one after the
 * other: what is reckoned from them meanwhile counts its result twice or not at all. A difference that outlasts new
 * readings of all three is none of theirs, such as a payment.
 */
export function compareReadings(core: Core, connection: Connection): void {
  const { agreement: last, stats, view } = connection;
  const now = Date.now();
  const carried = carriedBy(connection);
  const isSame = (other: Carried | undefined) =>
    other?.money === carried.money && other.contracts === carried.contracts;
  const agreed = {
    carried,
    readings: { stats, position: view?.position, accountPositions: view?.accountPositions },
  };
  if (last?.carried.day !== carried.day || isSame(last.carried)) {
    connection.agreement = agreed;
    return;
  }
  const since = isSame(last.doubt?.carried) ? last.doubt!.since : now;
  const { observedAt = 0, dailyObservedAt = 0 } = stats ?? {};
  const isNew = Math.min(view?.startedAt ?? 0, observedAt, dailyObservedAt) >= since;
  const patience = carried.contracts === last.carried.contracts ? balanceLag : limitSleep;
  const before = last.doubt?.before ?? {
    ...last.readings,
    openPnl: openPnlOf(core, connection, last.readings),
  };
  connection.agreement =
    isNew && now - since >= patience ? agreed : { ...last, doubt: { carried, since, before } };
}
