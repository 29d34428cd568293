/*
 * Places a price within a range as a fraction of its width, names the zone it falls in and words
 * both for display.
 */
import { number } from '../shell/formats';
import { journalPercent } from './formats';
import type { RangeLocation } from './outlook/types';

const zoneLabels: Readonly<Record<RangeLocation['zone'], string>> = {
  below: 'Sous le range',
  low: 'Bas du range',
  middle: 'Milieu du range',
  high: 'Haut du range',
  above: 'Au-dessus du range',
};

/**
 * The bounds belong to the range and the thirds to the outer zones: between 100 and 130, a price
 * of 110 gives 1/3 and is still low, 120 is high, and 130 is high rather than above.
 */
function zoneOf(relative: number): RangeLocation['zone'] {
  if (relative < 0) return 'below';
  if (relative > 1) return 'above';
  return relative <= 1 / 3 ? 'low' : relative >= 2 / 3 ? 'high' : 'middle';
}

/** Where a price stands between the bounds of a range. */
export function rangePriceLocation(
  price: number | undefined,
  low: number | undefined,
  high: number | undefined,
): RangeLocation | undefined {
  if (price === undefined || low === undefined || high === undefined) return undefined;
  // One sum checks three numbers, as a NaN or an infinity in it makes it non-finite. An empty or
  // inverted range is refused, which keeps the division by the width valid.
  if (!Number.isFinite(price + low + high) || !(high > low)) return undefined;
  const width = high - low;
  const relative = (price - low) / width;
  const zone = zoneOf(relative);
  const label = zoneLabels[zone];
  const share = journalPercent(relative);
  return {
    zone,
    relative,
    low,
    high,
    middle: (low + high) / 2,
    width,
    price,
    label,
    text: `${label} (${share})`,
    description: `Prix ${number(price)} · Range ${number(low)} à ${number(high)} · Position ${share} : 0 % au plus bas, 100 % au plus haut. Le range est divisé en trois zones égales.`,
  };
}
