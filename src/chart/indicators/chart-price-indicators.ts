import { rsiSeries } from '../../market-time/indicators/oscillators';
import { linearRegression, type RegressionLine } from '../../market-time/indicators/regression';
import {
  chartStructurePivots,
  type StructurePivot,
  type SwingField,
} from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import { barSteps } from './bar-steps';

/** Names of these indicators among the overlays of a unit. */
export const channelOverlay = 'Canal H/L';
export const supportResistanceOverlay = 'Support / Résistance';
export const rsiOverlay = 'RSI';

/** Lines parallel to the regression through the highest high and the lowest low off it, and the one between them. */
export interface PriceChannel extends Pick<RegressionLine, 'bars' | 'slope'> {
  /** Prices at the first of `bars`; `slope` leads on from there. */
  top: number;
  middle: number;
  bottom: number;
}

/** The channel of the last 20 closed candles; null when one of them is missing. */
export function priceChannel(closed: readonly Bar[]): PriceChannel | null {
  const line = linearRegression(closed);
  if (!line) return null;
  const { bars, slope, startPrice } = line;
  const above = Math.max(...bars.map(({ h }, i) => h - (startPrice + slope * i)));
  const below = Math.min(...bars.map(({ l }, i) => l - (startPrice + slope * i)));
  return {
    bars,
    slope,
    top: startPrice + above,
    middle: startPrice + (above + below) / 2,
    bottom: startPrice + below,
  };
}

/**
 * How many candles a channel is led on from its first one to a time: from its last one to the end of that, and without a
 * time not beyond it.
 */
export function channelPlace({ bars }: Pick<PriceChannel, 'bars'>, time: number): number {
  const last = bars.length - 1;
  return time > bars[last].time ? Math.min(last + 1, barSteps(bars)(time)) : last;
}

/** How a price becomes a support or a resistance. */
export interface SupportResistanceSettings {
  /** Fewest swings that turned at the level. */
  touches: number;
  /** Distance within which swings belong together. */
  ticks: number;
  /** Newest closed candles that are looked at. */
  lookback: number;
  /** The price must have pierced the level and come back by its close. */
  requireSweep: boolean;
  /** Such a sweep counts only with an extreme RSI, and is then always needed. */
  useRsi: boolean;
  oversold: number;
  overbought: number;
}

export const supportResistanceDefaults: Readonly<SupportResistanceSettings> = Object.freeze({
  touches: 2,
  ticks: 10,
  lookback: 120,
  requireSweep: true,
  useRsi: false,
  oversold: 30,
  overbought: 70,
});

/** A price at which the market turned several times and that still holds. */
export interface TestedLevel {
  /** "l" for a support, "h" for a resistance. */
  field: SwingField;
  price: number;
  /** Candles of the first and the last swing at the level. */
  first: Bar;
  last: Bar;
  /** The last candle that pierced the level and closed back inside. */
  sweep?: Bar;
  count: number;
}

/** Candles that a swing needs on each side, and with them the first one that can test its level. */
const swingWidth = 2;
const firstTest = swingWidth + 1;
const margin = 1e-9;

/**
 * The support and the resistance that were tested last; a side without one is missing. With `useRsi` the candles
 * before the `lookback` warm the RSI up.
 */
export function supportResistance(
  closed: readonly Bar[],
  tickSize: number,
  settings: Partial<SupportResistanceSettings> = {},
): TestedLevel[] {
  if (!(tickSize > 0)) return [];
  const chosen = { ...supportResistanceDefaults, ...settings };
  const { lookback, useRsi } = chosen;
  const study: LevelStudy = {
    settings: chosen,
    bars: closed.slice(-lookback),
    strength: useRsi ? rsiSeries(closed).slice(-lookback) : undefined,
    tolerance: chosen.ticks * tickSize + margin,
  };
  const pivots = chartStructurePivots(study.bars, swingWidth, swingWidth);
  return (['l', 'h'] as const).flatMap(field => {
    const swings = pivots.filter(pivot => pivot.field === field);
    return swings
      .map(anchor => testedLevel(study, swings, anchor))
      .filter(level => level !== undefined)
      .sort((a, b) => testedAt(b) - testedAt(a) || b.last.time - a.last.time || b.count - a.count)
      .slice(0, 1);
  });
}

const testedAt = ({ sweep, last }: TestedLevel) => (sweep ?? last).time;

interface LevelStudy {
  settings: SupportResistanceSettings;
  bars: readonly Bar[];
  strength: readonly (number | undefined)[] | undefined;
  tolerance: number;
}

/**
 * The level of one swing of a side and of those before it at the same price, unless a close broke it since. Prices are
 * compared times the side, so that a resistance is a support upside down.
 */
function testedLevel(
  study: LevelStudy,
  swings: readonly StructurePivot[],
  anchor: StructurePivot,
): TestedLevel | undefined {
  const { bars, tolerance } = study;
  const { touches, requireSweep, useRsi } = study.settings;
  const { field } = anchor;
  const side = field === 'l' ? 1 : -1;
  const near: StructurePivot[] = [];
  let price = anchor.price;
  for (const swing of swings) {
    if (swing.index > anchor.index) break;
    if (!(Math.abs(swing.price - anchor.price) <= tolerance)) continue;
    near.push(swing);
    price = side * Math.min(side * price, side * swing.price);
  }
  if (near.length < touches || (bars[bars.length - 1].c - price) * side < 0) return undefined;
  const cluster = near.filter(swing => Math.abs(swing.price - price) <= tolerance);
  if (cluster.length < touches) return undefined;

  // A close that leaves the range since the first swing is a breakout, not a return.
  let boundary = -Infinity;
  let sweep: Bar | undefined;
  for (let index = cluster[0].index; index < bars.length; index++) {
    const bar = bars[index];
    if (index >= anchor.index + firstTest) {
      const close = side * bar.c;
      if (close < side * price) return undefined;
      const isPierced = (side > 0 ? price - bar.l : bar.h - price) > margin;
      if (isPierced && close > side * price && close <= boundary && hasExtremeRsi(study, side, index))
        sweep = bar;
    }
    boundary = Math.max(boundary, side > 0 ? bar.h : -bar.l);
  }
  if (!sweep && (requireSweep || useRsi)) return undefined;
  return { field, price, first: cluster[0].bar, last: anchor.bar, sweep, count: cluster.length };
}

/** Whether the RSI of a candle or of the one before speaks for a turn; without RSI every candle will do. */
function hasExtremeRsi({ strength, settings }: LevelStudy, side: number, index: number): boolean {
  if (!strength) return true;
  const { oversold, overbought } = settings;
  return [strength[index - 1], strength[index]].some(
    value => value !== undefined && (side > 0 ? value <= oversold : value >= overbought),
  );
}
