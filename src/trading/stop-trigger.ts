import type { Side } from './sides';

const isPrice = (value: number | null | undefined): value is number => Number.isFinite(value) && value! > 0;

/**
 * Why a stop-market order can't have this trigger; nothing when it can. `reference` is the last price that the route
 * trusts. An order that leaves later than it was made is checked again.
 */
export function domStopMarketError(
  side: Side,
  price: number | null | undefined,
  reference: number | null | undefined,
): string | undefined {
  if ((side !== 'buy' && side !== 'sell') || !isPrice(price)) return 'Prix de déclenchement invalide.';
  if (!isPrice(reference)) return 'Attends une cotation récente pour placer le stop marché.';
  if (side === 'buy' && price <= reference) return 'Place le stop d’achat au-dessus du dernier prix.';
  if (side === 'sell' && price >= reference) return 'Place le stop de vente sous le dernier prix.';
  return undefined;
}
