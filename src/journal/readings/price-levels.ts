import type { PriceChannel, TestedLevel } from '../../chart/indicators/chart-price-indicators';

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

/** How many bars the channel is led on beyond its first one; by one bar after the last at most. */
function barsSince({ bars }: PriceChannel, time: number | undefined): number {
  const last = bars[bars.length - 1];
  const previous = bars[bars.length - 2];
  const share =
    previous && Number.isFinite(time) ? (time! - last.time) / Math.max(1, last.time - previous.time) : 0;
  return bars.length - 1 + Math.min(1, Math.max(0, share));
}

/** Reads the channel and the tested levels of a unit at a price and a time. */
export function commentaryPriceLevels(
  channel: PriceChannel | null | undefined,
  testedLevels: readonly TestedLevel[],
  price: number,
  time?: number,
): PriceLevelReading {
  const levels = testedLevels.map(level => ({ ...level, distance: price - level.price }));
  if (!channel) return { levels };
  const { slope, top, bottom, middle: centre } = channel;
  const shift = slope * barsSince(channel, time);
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
