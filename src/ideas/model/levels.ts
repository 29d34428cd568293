import type { SizedContract } from '../../journal/sizing/types';
import { dollarsPerPoint, roundToTick } from '../../market-time/levels/price-grid';
import { decimal, number } from '../../shell/formats';
import { counted } from '../../shell/french';
import { joinParts, usd } from './formats';
import { isPrice } from './idea';

const moveShare = decimal({ style: 'percent', maximumFractionDigits: 4 });

/** How many points one of a unit is; nothing for a price, or where the contract doesn't tell. */
export function pointsPerUnit(
  unit: string | undefined,
  entry: number,
  contract: SizedContract | undefined,
): number | undefined {
  if (unit === 'points') return 1;
  if (unit === 'percent') return entry / 100;
  if (unit === 'ticks') return contract?.tickSize;
  const pointValue = unit === 'usd' ? dollarsPerPoint(contract) : undefined;
  return pointValue && 1 / pointValue;
}

/** The price of a level that was typed in a unit, on a side of the entry. A typed price is not rounded. */
export function levelPrice(
  value: number | undefined,
  unit: string | undefined,
  entry: number,
  side: number,
  contract: SizedContract | undefined,
): number | undefined {
  if (!isPrice(value) || (unit === 'ticks' && !Number.isInteger(value))) return undefined;
  if (unit === 'price') return value;
  const points = pointsPerUnit(unit, entry, contract);
  if (!isPrice(points)) return undefined;
  const price = entry + side * value * points;
  return Number.isFinite(price) ? roundToTick(price, contract?.tickSize ?? 0) : undefined;
}

/** A target or a stop in every unit, in one French line. */
export function describeLevel(
  tag: 'TP' | 'SL',
  price: number,
  entry: number,
  contract: SizedContract | undefined,
): string {
  const points = Math.abs(price - entry);
  const pointValue = dollarsPerPoint(contract);
  const tickSize = contract?.tickSize ?? 0;
  return joinParts(' · ', [
    `${tag} ${number(price)}`,
    `${number(points)} pts`,
    moveShare(points / entry),
    pointValue !== undefined &&
      `${usd(points * pointValue)} ${tag === 'SL' ? 'de risque brut' : 'brut'} / contrat`,
    tickSize > 0 && counted(Math.round(points / tickSize), 'tick'),
  ]);
}
