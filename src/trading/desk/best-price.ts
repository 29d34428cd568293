/*
 * Turns the best bid or ask of the live book into a price on the tick grid, or gives undefined
 * when the feed, the contract or a recent quote is lacking.
 */
import type { LiveMarketState } from '../../feeds/types';
import { roundToTick } from '../../market-time/levels/price-grid';
import { maxAge } from '../freshness';

/** The best bid or ask of the live book, while it is recent. */
export function bestPrice(
  market: LiveMarketState | undefined,
  side: 'bid' | 'ask',
  now: number,
): number | undefined {
  const best = market?.depth?.best?.[side];
  const seenAt = market?.bestDepthAt?.[side];
  if (
    !market?.feedReady ||
    !market.contract ||
    !best ||
    seenAt === undefined ||
    now - seenAt > maxAge.bestQuote
  )
    return undefined;
  const { tickSize } = market.contract;
  // Tick 80,000 at a tick size of 0.25 gives 20,000.
  const price = roundToTick(best.tick * tickSize, tickSize);
  return price > 0 ? price : undefined;
}
