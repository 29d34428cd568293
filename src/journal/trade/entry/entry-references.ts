import { isWholeBar } from '../../../market-time/candles/bars';
import { tickTowards } from '../../../market-time/levels/price-grid';
import type { Bar } from '../../../market-time/types';
import { isKnownBy } from '../../readings/observed-bar';
import type { PriceBounds } from '../../types';
import type { EntryLevel, EntryReference, TradeSide } from '../types';

/** The market in which a limit order would wait. */
export interface EntryMarket {
  side: TradeSide;
  price: number;
  tickSize: number;
  asOf: number;
  horizonMs: number;
  /** Length of the unit that the entry is worked with. */
  unitMs: number;
}

/** What a limit order can wait on. */
export type LimitKind = Exclude<EntryReference['kind'], 'confirmed-breakout' | 'confirmed-immediate-trigger'>;

/** A price that a limit order can wait on, with its price on the grid. */
export interface LimitReference extends EntryReference {
  kind: LimitKind;
  entry: number;
}

const longestWickAge = 1_800_000;

/** Prices closer than this are equal. */
export const toleranceOf = (tickSize: number): number => tickSize * 1e-7;

/** The limit price of a reference, rounded away from the market; nothing where the order would be filled at once. */
function limitAt(
  reference: number,
  { side, price, tickSize }: EntryMarket,
): { price: number; entry: number } | undefined {
  const entry = tickTowards(reference, -side, tickSize);
  const isPassive = (price - entry) * side >= tickSize - toleranceOf(tickSize);
  return entry > 0 && isPassive ? { price: reference, entry } : undefined;
}

/** The reference nearest to the price; of equally near ones the first. */
export function nearestReference(
  references: readonly (LimitReference | undefined)[],
  price: number,
): LimitReference | undefined {
  let nearest: LimitReference | undefined;
  let least = Infinity;
  for (const reference of references) {
    const distance = reference ? Math.abs(price - reference.entry) : Infinity;
    if (distance >= least) continue;
    nearest = reference;
    least = distance;
  }
  return nearest;
}

/** A limit on the near edge of the fast averages. */
export function zoneReference(
  zone: PriceBounds | undefined,
  market: EntryMarket,
): LimitReference | undefined {
  const limit = zone && limitAt(market.side > 0 ? zone.high : zone.low, market);
  return limit && { kind: 'fast-average-zone', ...limit, zone };
}

/** A limit on the nearest support of a long or resistance of a short that is known and still holds. */
export function levelReference(
  levels: readonly EntryLevel[],
  market: EntryMarket,
): LimitReference | undefined {
  const { side, price, asOf, horizonMs, unitMs } = market;
  const longestAge = Math.max(horizonMs, 3 * unitMs);
  const references = levels.map((level): LimitReference | undefined => {
    const { time, asOf: readAt, endTime, expiresAt, count } = level;
    if (time! > asOf || readAt! > asOf || endTime! > asOf || expiresAt! <= asOf) return undefined;
    const limit = asOf - readAt! > longestAge ? undefined : limitAt(level.price, market);
    const name = level.name?.trim() || undefined;
    return limit && { kind: side > 0 ? 'support' : 'resistance', ...limit, name, count, time };
  });
  return nearestReference(references, price);
}

/** The given bars that had closed lately, the newest first. */
export function recentWicks(
  bars: readonly Bar[],
  { asOf, horizonMs, unitMs }: Pick<EntryMarket, 'asOf' | 'horizonMs' | 'unitMs'>,
): Bar[] {
  const longestAge = Math.max(3 * unitMs, Math.min(horizonMs, longestWickAge));
  return bars
    .filter(bar => {
      const { time, endTime = time + unitMs, h, l } = bar;
      const isRecent = time < endTime && endTime <= asOf && asOf - endTime <= longestAge;
      return isRecent && isWholeBar(bar) && l > 0 && l <= h && h < Infinity && isKnownBy(bar, endTime);
    })
    .sort((a, b) => b.time - a.time);
}

/** A limit on the nearest low of a recent bar for a long, or on the nearest high for a short. */
export function wickReference(wicks: readonly Bar[], market: EntryMarket): LimitReference | undefined {
  const { side, price } = market;
  const references = wicks.map(({ h, l, time }): LimitReference | undefined => {
    const limit = limitAt(side > 0 ? l : h, market);
    return limit && { kind: side > 0 ? 'recent-lower-wick' : 'recent-upper-wick', ...limit, time };
  });
  return nearestReference(references, price);
}

/** The price beyond which an entry has lost its premise: the far edge of its zone, else the nearest wick behind it. */
export function entryInvalidation(
  entry: number,
  { side, tickSize }: Pick<EntryMarket, 'side' | 'tickSize'>,
  zone: PriceBounds | undefined,
  wicks: readonly Bar[],
): number | undefined {
  const isBeyond = (price: number) => (entry - price) * side > toleranceOf(tickSize);
  const edge = zone && (side > 0 ? zone.low : zone.high);
  if (edge !== undefined && isBeyond(edge)) return edge;
  const behind = wicks.map(({ h, l }) => (side > 0 ? l : h)).filter(isBeyond);
  if (!behind.length) return undefined;
  return side > 0 ? Math.max(...behind) : Math.min(...behind);
}
