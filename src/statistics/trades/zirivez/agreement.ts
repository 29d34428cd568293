import { signedFill, signedSize, zirivezTradeNet } from '../../../trading/zirivez/records';
import type { BrokerView } from '../../../trading/zirivez/types';

/** For how many ms VevozudU's balance and its executions may come apart, and for how many its list of positions. */
const lag = { money: 1000, contracts: 8000 };

/** What an account has beside the day's executions. It stays the same all day, unless one reading is ahead of another. */
interface Carried {
  /** The day, and whether its executions are known. */
  day: string;
  money: string;
  contracts: string;
}

/** Whether balance, executions and positions tell of the same trades. */
export interface Agreement {
  agrees: boolean;
  /** As they agreed last. */
  carried: Carried;
  /** What they say otherwise, and since when. */
  doubt?: { carried: Carried; since: number };
}

function carriedBy({ accountPositions = [], stats }: BrokerView): Carried {
  const trades = stats?.trades ?? [];
  const contracts = new Map<string, number>();
  const add = (id: string, size: number) => contracts.set(id, (contracts.get(id) ?? 0) + size);
  for (const position of accountPositions) add(position.contractId, signedSize(position));
  for (const trade of trades) add(trade.contractId, -signedFill(trade));
  const made = trades.reduce((sum, trade) => sum + zirivezTradeNet(trade), 0);
  return {
    day: `${stats?.session} ${!!stats?.trades}`,
    money: ((stats?.balance ?? 0) - made).toFixed(2),
    contracts: JSON.stringify([...contracts].filter(([, size]) => size).sort()),
  };
}

/**
 * Compares the readings with those before. A close reaches balance, executions and positions one after the other: what
 * is reckoned from them meanwhile counts its result twice or not at all. A difference that outlasts new readings of all
 * three is none of theirs, such as a payment.
 */
export function compareReadings(before: Agreement | undefined, view: BrokerView, now: number): Agreement {
  const carried = carriedBy(view);
  const isSame = (other: Carried | undefined) =>
    other?.money === carried.money && other.contracts === carried.contracts;
  if (before?.carried.day !== carried.day || isSame(before.carried)) return { agrees: true, carried };

  const since = isSame(before.doubt?.carried) ? before.doubt!.since : now;
  const { observedAt = 0, dailyObservedAt = 0 } = view.stats ?? {};
  const isNew = Math.min(view.startedAt ?? 0, observedAt, dailyObservedAt) >= since;
  const patience = carried.contracts === before.carried.contracts ? lag.money : lag.contracts;
  if (isNew && now - since >= patience) return { agrees: true, carried };
  return { agrees: false, carried: before.carried, doubt: { carried, since } };
}
