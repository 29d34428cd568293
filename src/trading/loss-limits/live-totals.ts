import { globexBounds } from '../../market-time/time/clock';
import { maxAge } from '../freshness';
import { positionPnl } from '../open-pnl';
import { signedSize } from '../zirivez/records';
import type { BrokerView } from '../zirivez/types';
import { isAmount } from './mll';

/** Which readings of a view are recent enough to reckon with. */
export function freshReadings({ observedAt, tradeTime, stats }: BrokerView, now: number) {
  const within = (time: number | undefined, age: number) => isAmount(time) && Math.abs(now - time) <= age;
  return {
    inventory: within(observedAt, maxAge.inventory),
    balance: isAmount(stats?.balance) && within(stats.observedAt, maxAge.account),
    price: within(tradeTime, maxAge.price),
    daily: within(stats?.dailyObservedAt, maxAge.account),
  };
}

/** The gross result of the view's position at a price, by default its last trade: 0 when flat, nothing when unsure. */
export function zirivezOpenPnl(view: BrokerView | undefined, price = view?.tradePrice): number | undefined {
  if (!view?.orders || view.stale || view.maybeOpen) return undefined;
  const { position, contract } = view;
  return position ? positionPnl(signedSize(position), position.averagePrice, price, contract) : 0;
}

/**
 * The account's money at this moment; what would rest on old readings is absent. Balance, value and result of the day keep
 * their last value until an execution is in all readings.
 */
export function zirivezLiveTotals(
  view: BrokerView | undefined,
  openPnl: number | undefined,
  now = Date.now(),
) {
  if (!view) return { otherContracts: false };
  const { before } = view;
  const { stats, accountPositions: positions } = before ?? view;
  const open = before && isAmount(openPnl) ? before.openPnl : openPnl;
  const fresh = freshReadings(view, now);
  const balance = view.stats?.accountUnavailable ? undefined : (stats?.balance ?? view.account.balance);
  const realized = stats?.session === globexBounds(now).start ? stats.daily : undefined;
  const otherContracts = positions?.some(({ contractId }) => contractId !== view.contract.id) ?? false;
  const known = positions?.length === 0 || (positions?.length === 1 && fresh.price);
  if (view.stale || !isAmount(open) || otherContracts || !known) return { balance, realized, otherContracts };
  const equity = isAmount(balance) ? balance + open : undefined;
  const freshEquity = fresh.balance && fresh.inventory ? equity : undefined;
  const daily = isAmount(realized) ? realized + open : undefined;
  return { balance, realized, otherContracts, equity, freshEquity, daily };
}
