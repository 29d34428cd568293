import { technicalRiskSource } from '../../../chart/series/unit-source';
import { marketNow } from '../../../feeds/market-clock';
import type { MarketState } from '../../../feeds/types';
import type { BiasReader } from '../../../journal/outlook/types';
import { maxAge } from '../../freshness';
import type { OrderMarket } from '../types';

/** Gives the journal's biases of a market at a price and a time. */
export type ReadBias = (market: MarketState, price: number, now: number) => BiasReader | undefined;

/** How a market is read. */
export interface OrderMarketOptions {
  /** Takes the place of the last price: whoever gives it answers for its age. */
  quote?: number;
  /** A replay's time while its clock lags behind the bar in play. */
  at?: number;
  /** How old in ms a last price may be and still tell a bias. */
  biasAge?: number;
}

/** A market as the order rules read it; without one they know nothing, and refuse. */
export function orderMarket(
  state: MarketState | undefined,
  readBias: ReadBias,
  { quote, at, biasAge = maxAge.price }: OrderMarketOptions = {},
): OrderMarket {
  if (!state) return { source: () => undefined, bias: () => undefined };
  const live = state.replayTime === undefined ? state : undefined;
  const now = live ? marketNow(live) : (at ?? state.replayTime!);
  const { last } = state;
  // A last price is never dated ahead of this computer's clock, however slow that is.
  const latest = Math.min(now, Date.now());
  function priceWithin(age: number): number | undefined {
    if (quote !== undefined || !last) return quote;
    return !live || (live.feedReady && latest - last.time <= age) ? last.price : undefined;
  }
  // A relay's last price may be a quote of its own time: its units are read by the clock.
  const unitTime = live && live.feedProvider !== 'zirivez' ? now : at;
  return {
    price: priceWithin(maxAge.price),
    stock: state.contract?.secType === 'STK',
    source: unit => technicalRiskSource(state, unit, unitTime),
    bias() {
      const price = priceWithin(biasAge);
      return price === undefined ? undefined : readBias(state, price, now);
    },
  };
}
