import type { MarketState } from '../../feeds/types';

/** The newest price known of a market, from a trade, a quote or a bar. */
export function domLastPrice(market: MarketState | undefined): number | undefined {
  if (!market) return undefined;
  const minute = market.series.get('1m');
  const fromHistory = market.replayTime === undefined ? market.historyQuote?.price : undefined;
  return market.last?.price ?? fromHistory ?? minute?.current?.c ?? minute?.closed.at(-1)?.c;
}

/** The tick of the last price. */
export function domLastTick(market: MarketState | undefined): number | undefined {
  const tick = Math.round(domLastPrice(market)! / (market?.contract?.tickSize ?? 0));
  return Number.isSafeInteger(tick) && tick > 0 ? tick : undefined;
}

/** Where the market is: at its last price, else between its best quotes. */
export function domReferenceTick(market: MarketState | undefined): number | undefined {
  const { bid, ask } = (market?.replayTime === undefined && market?.depth?.best) || {};
  return domLastTick(market) ?? (bid && ask ? Math.round((bid.tick + ask.tick) / 2) : (bid ?? ask)?.tick);
}

/** The number that the trader typed, with blanks between thousands and a comma or a point. */
export function domPriceValue(text: string): number | undefined {
  const plain = text.replace(/\s/g, '').replace(',', '.');
  const value = /^[+-]?(\d+(\.\d*)?|\.\d+)$/.test(plain) ? Number(plain) : Number.NaN;
  return Number.isFinite(value) ? value : undefined;
}

/** The tick nearest to a typed price. */
export function parseDomPrice(text: string, tickSize: number | undefined): number | undefined {
  if (!(Number.isFinite(tickSize) && tickSize! > 0)) return undefined;
  const tick = Math.round(domPriceValue(text)! / tickSize!);
  return Number.isSafeInteger(tick) ? tick : undefined;
}
