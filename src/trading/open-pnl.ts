import type { Contract, MarketState } from '../feeds/types';
import { dollarsPerPoint } from '../market-time/levels/price-grid';
import type { PriceMark } from '../market-time/types';
import { preciseClock } from '../shell/formats';
import type { ZirivezTrade } from './types';

/** What a position (negative when short) is worth at a price, in USD before costs; nothing when a figure is missing. */
export function positionPnl(
  quantity: number,
  average: number,
  price: number | undefined,
  contract: Pick<Contract, 'tickSize' | 'tickValue'> | undefined,
): number | undefined {
  const pnl = ((price ?? Number.NaN) - average) * quantity * (dollarsPerPoint(contract) ?? Number.NaN);
  // A short at its entry price would otherwise show "-0".
  return Number.isFinite(pnl) ? pnl + 0 : undefined;
}

/** Says of when a market's last price is once its feed brings no newer one: a result at it must not look live. */
export function oldPriceText(
  market: Pick<MarketState, 'feedReady' | 'last'> | undefined,
  last: PriceMark | undefined,
): string | undefined {
  return market && last && !(market.feedReady && market.last)
    ? `cours de ${preciseClock(last.time)}`
    : undefined;
}

/** What an execution made or cost, fees included. */
export const zirivezTradeNet = (trade: ZirivezTrade): number =>
  (trade.profitAndLoss ?? 0) - (trade.fees ?? 0) - (trade.commissions ?? 0);
