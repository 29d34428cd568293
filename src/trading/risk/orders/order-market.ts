import { technicalRiskSource } from '../../../chart/series/unit-source';
import { marketNow } from '../../../feeds/market-clock';
import type { MarketState } from '../../../feeds/types';
import type { BiasReader } from '../../../journal/outlook/types';
import { maxAge } from '../../freshness';
import type { OrderMarket } from '../types';

/** Gives the journal's biases of a market at a price and a time. */
export type ReadBias = (market: MarketState, price: number, now: number) => BiasReader | undefined;

/**
 * A market as the order rules read it; without one they know nothing, and refuse. `quote` takes the place of the last
 * price: whoever gives it answers for its age. `at` is a replay's time while its clock lags behind the bar in play.
 */
export function orderMarket(
  state: MarketState | undefined,
  readBias: ReadBias,
  quote?: number,
  at?: number,
): OrderMarket {
  if (!state) return { source: () => undefined, bias: () => undefined };
  const live = state.replayTime === undefined ? state : undefined;
  const now = live ? marketNow(live) : (at ?? state.replayTime!);
  const { last } = state;
  // A last price is never dated ahead of this computer's clock, however slow that is.
  const latest = Math.min(now, Date.now());
  const priceWithin = (age: number) =>
    quote ?? (last && (!live || latest - last.time <= age) ? last.price : undefined);
  // A relay's last price may be a quote of its own time: its units are read by the clock.
  const unitTime = live && live.feedProvider !== 'zirivez' ? now : at;
  return {
    price: live && !live.feedReady ? quote : priceWithin(maxAge.price),
    stock: state.contract?.secType === 'STK',
    source: unit => technicalRiskSource(state, unit, unitTime),
    bias() {
      const price = priceWithin(maxAge.bias);
      return price === undefined ? undefined : readBias(state, price, now);
    },
  };
}
