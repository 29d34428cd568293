/*
 * Turns an order of the chart into the entry that a relay takes, or into a French reason why it
 * can't. It computes without sending anything. Orders that join the book and trailing stops return
 * early, because their price depends on the market of the moment; the others take their prices
 * from the order itself.
 */
import type { LiveMarketState } from '../../feeds/types';
import { roundToTick } from '../../market-time/levels/price-grid';
import type { ChartOrder } from '../../trading/chart-orders/types';
import { bestPrice } from '../../trading/desk/best-price';
import { directionOf, toRelaySide } from '../../trading/sides';
import { lastPrice } from './quotes';
import type { Planned, RelayEntry, RelayScope } from './types';

const types = {
  market: 'MKT',
  limit: 'LMT',
  'join-bid': 'LMT',
  'join-ask': 'LMT',
  'stop-market': 'STP',
  'stop-limit': 'STP LMT',
  trailing: 'TRAIL',
} as const;

const staleTrail = {
  IBKR: 'Une cotation récente est nécessaire pour calculer la distance du stop suiveur.',
  Rithmic: 'Une cotation récente est nécessaire pour le stop suiveur.',
};

/** An order of the chart, the ladder or a group as the relays take it. */
export function relayEntry(
  order: ChartOrder,
  market: LiveMarketState,
  provider: RelayScope['provider'],
  now = Date.now(),
): Planned<RelayEntry> {
  const { quantity } = order;
  const type = types[order.type];
  if (!type || !Number.isSafeInteger(quantity) || quantity < 1)
    return { error: `Vérifie le sens, le type et la quantité de l’ordre ${provider}.` };
  // An absent price becomes NaN, which keeps it apart from the null of an entry that needs no
  // price.
  const onGrid = (price = Number.NaN) => roundToTick(price, market.contract?.tickSize ?? 0);
  const entry: RelayEntry = { side: toRelaySide(order.side), type, quantity, price: null, limit: null };

  if (order.type === 'join-bid' || order.type === 'join-ask') {
    const price = bestPrice(market, order.type === 'join-bid' ? 'bid' : 'ask', now);
    return price ? { ...entry, price } : { error: 'Meilleur bid ou ask récent indisponible.' };
  }
  if (type === 'TRAIL') {
    const last = lastPrice(market, now);
    if (last === undefined) return { error: staleTrail[provider] };
    // With the last price at 21,000, a buy trigger at 21,010 and a sell trigger at 20,990 both
    // give a distance of 10. A sell trigger at 21,010 gives -10 and is refused below.
    const trigger = onGrid(order.trail);
    // A distance alone would put a trigger of the wrong side on the other one, where nobody asked for it.
    const price = onGrid((trigger - last) * directionOf(order.side));
    return trigger > 0 && price > 0
      ? { ...entry, price, trigger }
      : { error: 'Choisis un déclencheur de stop suiveur du côté approprié du marché.' };
  }
  if (type !== 'MKT') entry.price = onGrid(type === 'LMT' ? order.limit : order.stop);
  if (type === 'STP LMT') entry.limit = onGrid(order.limit);
  // Null passes, as a market order has neither price and only a stop limit has both. Zero,
  // negative and NaN prices fail.
  const isPriced = [entry.price, entry.limit].every(price => price === null || price > 0);
  return isPriced ? entry : { error: 'Vérifie les niveaux de prix.' };
}
