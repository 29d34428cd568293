import { marketNow } from '../../../feeds/market-clock';
import type { LiveMarketState } from '../../../feeds/types';
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { globexBounds } from '../../../market-time/time/clock';
import { isPositive } from '../../../trading/risk/limits/limits';
import type { RiskMetrics } from '../../../trading/risk/types';
import { firstResult } from '../../lane/day-result';
import type { Quote } from '../../venue/types';
import { type IbkrRelaySnapshot, isListed, type RelayPosition, relayFuture } from '../snapshot';
import { ibkrAge, isWithin } from '../times';
import type { IbkrCore } from '../types';
import { holdingsOf, isFuture } from './holdings';
import { ibkrAccountValues } from './values';

/** Names one side of a position, the same in every window. */
export const ibkrRiskPositionKey = ({ account, conId, quantity }: RelayPosition): string =>
  JSON.stringify([account, conId, Math.sign(quantity)]);

const near = <Mark extends Quote>(mark: Mark | undefined, now: number) =>
  isPositive(mark?.price) && isWithin(mark?.time, ibkrAge.stream, now) ? mark : undefined;

/** A recent price of a contract: the relay's own quote, else that of `chart`, which must show this contract. */
export function recentPrice(
  snapshot: IbkrRelaySnapshot | undefined,
  conId: number,
  chart: Pick<LiveMarketState, 'feedReady' | 'last' | 'clockReadings'> | undefined,
  now: number,
): number | undefined {
  const quote = snapshot?.executionQuote;
  const own = near(quote?.conId === conId ? quote : undefined, now);
  if (own || !chart?.feedReady) return own?.price;
  // A last price bears the market's date, but never one ahead of this computer's clock.
  return near(chart.last, Math.min(now, marketNow(chart, now)))?.price;
}

/** An account as its risk limits read it, in US dollars. */
export function ibkrRiskMetrics(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  market: LiveMarketState | undefined,
  now = Date.now(),
): RiskMetrics {
  const { balance, daily, usdRate, portfolio } = ibkrAccountValues(snapshot, account, now);
  const inDollars = (amount: number | undefined) =>
    isPositive(usdRate) && amount !== undefined ? amount / usdRate : undefined;
  const shown = market?.contract && relayFuture(snapshot, market.contract.name, now);

  function openResult({ conId, quantity, entryPrice }: RelayPosition): number | undefined {
    const chart = shown?.conId === conId ? market : undefined;
    const held = portfolio?.[conId];
    const mark = held?.currency === 'USD' && held.quantity === quantity ? near(held, now) : undefined;
    const price = recentPrice(snapshot, conId, chart, now) ?? mark?.price;
    const multiplier = chart ? dollarsPerPoint(chart.contract) : mark?.multiplier;
    const isKnown = price !== undefined && Number.isFinite(entryPrice) && isPositive(multiplier);
    return isKnown ? (price - entryPrice!) * quantity * multiplier : undefined;
  }

  const { positions } = holdingsOf(snapshot, account);
  const futures = positions.filter(isFuture);
  // What was last read of an account that has left the list decides no limit.
  const isRead = isListed(snapshot, account);
  const isFlat = isRead && snapshot!.positionsReady === true && !positions.length;
  return {
    accountBalance: inDollars(balance),
    equity: inDollars(balance),
    dailyPnl: inDollars(daily) ?? firstResult(isFlat, now),
    session: globexBounds(now).start,
    available: isRead,
    tradePositions:
      isRead && snapshot!.positionsReady
        ? futures.map(row => ({
            contractId: String(row.conId),
            positionKey: ibkrRiskPositionKey(row),
            pnl: openResult(row),
          }))
        : undefined,
  };
}

/** The same for whoever has the limits judged: what an absent relay told last decides none. */
export function judgedMetrics({ accounts, services }: IbkrCore, account: string, now?: number): RiskMetrics {
  const read = ibkrRiskMetrics(accounts.snapshot(), account, services.market(), now);
  return accounts.summary().connected ? read : { ...read, available: false, tradePositions: undefined };
}
