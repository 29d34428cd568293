import {
  channelPlace,
  type PriceChannel,
  type TestedLevel,
} from '../../chart/indicators/chart-price-indicators';

/** Where a price stands in the regression channel and how far it is from the tested levels. */
export interface PriceLevelReading {
  channel?: {
    high: number;
    low: number;
    middle: number;
    slope: number;
    location: string;
  };
  levels: readonly (TestedLevel & { distance: number })[];
}

/** Reads the channel and the tested levels of a unit at a price and a time. */
export function commentaryPriceLevels(
  channel: PriceChannel | null | undefined,
  testedLevels: readonly TestedLevel[],
  price: number,
  time = Number.NaN,
): PriceLevelReading {
  const levels = testedLevels.map(level => ({ ...level, distance: price - level.price }));
  if (!channel) return { levels };
  const { slope, top, bottom, middle: centre } = channel;
  const shift = slope * channelPlace(channel, time);
  const high = top + shift;
  const low = bottom + shift;
  const middle = centre + shift;
  let location = 'sur la médiane';
  if (price > high) location = 'au-dessus du canal';
  else if (price < low) location = 'sous le canal';
  else if (price > middle) location = 'dans la moitié haute';
  else if (price < middle) location = 'dans la moitié basse';
  return { channel: { high, low, middle, slope, location }, levels };
}
