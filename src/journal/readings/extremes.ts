import { closeSmaIndices, smaDefinitions } from '../../market-time/indicators/averages';
import {
  type BollingerBands,
  bollingerBands,
  formingRsi,
  rsi,
} from '../../market-time/indicators/oscillators';
import type { Bar } from '../../market-time/types';
import { rsiZone } from '../measures';
import type { SimpleAverage } from '../types';

/** How far a price is from a level. */
export interface PriceDistance {
  points: number;
  /** Per cent of the level. */
  percent?: number;
  level: number;
}

/** The distances of a price to the averages of one length. */
export interface AverageDistance {
  length: number;
  ema?: PriceDistance;
  sma?: PriceDistance;
}

/** How stretched a unit is at a price. */
export interface ExtremesReading {
  /** The RSI, and 1 where it is overbought, -1 where it is oversold. */
  oscillator: number | null;
  rsiSide?: number;
  /** The zone that the RSI has just left. */
  rsiExit?: number;
  bands: BollingerBands | null;
  /** 1 above the Bollinger bands, -1 below. */
  bandSide?: number;
  distances: readonly AverageDistance[];
}

/** Lengths of the averages of the close: 10, 20, 35, 50, 100, 200. */
export const averagePeriods: readonly number[] = closeSmaIndices.map(index => smaDefinitions[index][0]);

/** Lengths of the averages that a perfect alignment needs. */
export const perfectAveragePeriods: readonly number[] = averagePeriods.filter(length => length !== 100);

/** The distance of a price to a level. */
function priceDistance(
  price: number | undefined,
  level: number | null | undefined,
): PriceDistance | undefined {
  if (!Number.isFinite(price) || !Number.isFinite(level)) return undefined;
  const points = price! - level!;
  return { points, percent: level ? (points / Math.abs(level)) * 100 : undefined, level: level! };
}

/** The side of a price that left the Bollinger bands. */
export function bandSideOf(bands: BollingerBands | null, price: number | undefined): number | undefined {
  if (!bands || !Number.isFinite(price)) return undefined;
  return price! > bands.upper ? 1 : price! < bands.lower ? -1 : 0;
}

/** Reads the RSI, the bands and the averages at a price, with the forming bar closed there. */
export function frameExtremes(
  closed: readonly Bar[],
  current: Bar | undefined,
  price: number | undefined,
  smas: readonly SimpleAverage[],
  emas: ReadonlyMap<number, number>,
  previousRsiSide?: number,
): ExtremesReading {
  const close = Number.isFinite(price) ? price! : current?.c;
  const oscillator = current ? formingRsi(closed, close!) : rsi(closed);
  const bands = bollingerBands(current ? [...closed.slice(-19), { c: close! }] : closed);
  const rsiSide = rsiZone(oscillator);
  const distances: AverageDistance[] = [];
  for (const length of averagePeriods) {
    const simple = smas.find(average => average.length === length && average.field === 'c');
    const ema = priceDistance(price, emas.get(length));
    const sma = priceDistance(price, simple?.price);
    if (ema || sma) distances.push({ length, ema, sma });
  }
  return {
    oscillator,
    rsiSide,
    rsiExit:
      rsiSide !== undefined && previousRsiSide && previousRsiSide !== rsiSide ? previousRsiSide : undefined,
    bands,
    bandSide: bandSideOf(bands, price),
    distances,
  };
}
