import type { MarketState } from '../feeds/types';
import type { Bar, PriceMark } from '../market-time/types';
import { missing, number, quoteDateTime } from '../shell/formats';
import { counted } from '../shell/french';
import { $ } from '../shell/lookup';
import { paintText } from '../shell/paint';

/** A price with words on where it comes from. */
export interface PriceReadout extends PriceMark {
  mode?: string;
}

/** The price that the panel goes by: the last trade, else the newest close of the history, else that of `fallback`. */
export function displayedPrice(market: MarketState | undefined, fallback?: Bar): PriceMark | undefined {
  const known = market?.last ?? (market?.replayTime === undefined ? market?.historyQuote : undefined);
  return known ?? (fallback && { price: fallback.c, time: fallback.endTime ?? fallback.time });
}

/** What the 100-tick candles have received so far. */
function tickStatus(market: MarketState | undefined): string {
  if (market?.replayTime !== undefined) return '100 ticks · indisponible avec les bougies de 1 seconde.';
  const ticks = market?.series.get('tick');
  if (!ticks) return '';
  const { closed, current, reset } = ticks;
  const restart = reset ? ' · collecte redémarrée après une interruption' : '';
  return `100 ticks · ${counted(closed.length, 'bougie clôturée')} · ${current?.count ?? 0}/100 transactions dans la bougie en cours${restart}.`;
}

/** Writes the price, when it was seen and how far the 100-tick candles are. */
export function drawPriceHeader(market: MarketState | undefined, readout: PriceReadout | undefined): void {
  paintText($('price')!, number(readout?.price));
  const source = readout?.mode ? ` · ${readout.mode}` : market?.last ? '' : ' · Historique';
  const time = Number.isFinite(readout?.time) ? `${quoteDateTime(readout!.time)} NY${source}` : missing;
  paintText($('quote-time')!, time);
  paintText($('tick-status')!, tickStatus(market));
}
