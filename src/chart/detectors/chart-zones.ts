import {
  activeFairValueGaps,
  activeInverseFairValueGaps,
  type FairValueZone,
} from '../../market-time/structure/fair-value-gaps';
import {
  activeOrderBlocks,
  bearishOrderBlock,
  bullishOrderBlock,
} from '../../market-time/structure/order-blocks';
import { chartStructurePivots, type StructurePivot } from '../../market-time/structure/patterns';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { chartBars } from '../chart-data';
import { closedStudy } from '../indicators/closed-study';
import type { OverlayChoice } from '../types';

/** Overlay kinds of the market structure. */
export const structureKinds = ['BOS', 'CHoCH', 'BSL', 'SSL', 'Liquidity Sweeps'] as const;

/** Every overlay kind that is drawn as a zone or a structure mark. */
export const zoneKinds: readonly string[] = [
  'FVG',
  'IFVG',
  bullishOrderBlock,
  bearishOrderBlock,
  ...structureKinds,
];

/** A unit with its bars. */
export interface ZoneSource {
  frame: Frame;
  source: BarSeries;
}

/** A band of prices from a time to the right edge of the chart. */
export interface ZoneBox {
  tag: 'FVG' | 'IFVG' | 'OB+' | 'OB−';
  time: number;
  low: number;
  high: number;
  bullish: boolean;
  /** Place among the unit's candles of the candle that made a gap, or turned it. */
  index?: number;
  /** Start of the impulse that confirmed an order block. */
  confirmed?: number;
}

/** A line at a swing's price, from the swing to the candle that broke or swept it. */
export interface StructureMark {
  kind: (typeof structureKinds)[number];
  time: number;
  /** Absent while the swing is open: the line then runs to the right edge. */
  end?: number;
  price: number;
  bullish: boolean;
  /** Which side a sweep took. */
  liquidity?: 'BSL' | 'SSL';
}

/** A zone or a mark with the label of its unit; only marks have a `price`. */
export type ChartZone = OfUnit<ZoneBox | StructureMark>;

type OfUnit<Zone> = Zone & { unit: string };

const candleLimit = 420;
const markLimit = 18;
/** A swing is compared with the third candle after it: the two before confirm it. */
const pivotDelay = 3;

/** The active zones and marks of all units, from the candles that ended by `through`. */
export function chartZones(
  sources: readonly ZoneSource[],
  selection: Readonly<OverlayChoice>,
  through: number,
): ChartZone[] {
  return sources.flatMap(({ frame, source }) => {
    const kinds = selection[frame.key] ?? [];
    if (!kinds.some(kind => zoneKinds.includes(kind))) return [];
    const study = readUnit(frame, source, through, chartBars, candleLimit, frame.label);
    const zones: ChartZone[] = [];
    if (kinds.includes('FVG'))
      zones.push(...study.gaps.filter(gap => !isFilled(gap, source.current, through)));
    if (kinds.includes('IFVG')) zones.push(...study.inverseGaps);
    if (kinds.includes(bullishOrderBlock)) zones.push(...study.demand);
    if (kinds.includes(bearishOrderBlock)) zones.push(...study.supply);
    zones.push(...study.structure.filter(({ kind }) => kinds.includes(kind)).slice(-markLimit));
    return zones;
  });
}

/** Whether the forming candle, as far as it is known, has reached the far edge of a gap. */
function isFilled({ low, high, bullish }: ZoneBox, current: Bar | undefined, through: number): boolean {
  if (!current || !isKnown(current, through)) return false;
  return bullish ? !(current.l > low) : !(current.h < high);
}

const isKnown = ({ time, lastTime, lastTrade }: Bar, through: number) =>
  time <= through && (lastTime ?? lastTrade ?? time) <= through;

/** What the closed candles of a unit show. */
interface UnitStudy {
  gaps: OfUnit<ZoneBox>[];
  inverseGaps: OfUnit<ZoneBox>[];
  demand: OfUnit<ZoneBox>[];
  supply: OfUnit<ZoneBox>[];
  structure: OfUnit<StructureMark>[];
}

const readUnit = closedStudy((bars, unit: string): UnitStudy => {
  const gapBoxes = (tag: 'FVG' | 'IFVG', gaps: FairValueZone[]) =>
    gaps.map(gap => ({ tag, time: bars[gap.index].time, ...gap, unit }));
  const blockBoxes = (tag: 'OB+' | 'OB−', direction: 1 | -1) =>
    activeOrderBlocks(bars, direction).map(block => ({ tag, ...block, unit }));
  return {
    gaps: gapBoxes('FVG', activeFairValueGaps(bars)),
    inverseGaps: gapBoxes('IFVG', activeInverseFairValueGaps(bars)),
    demand: blockBoxes('OB+', 1),
    supply: blockBoxes('OB−', -1),
    structure: structureLiquidity(bars).map(mark => ({ ...mark, unit })),
  };
});

interface TrackedPivot {
  pivot: StructurePivot;
  broken: boolean;
  swept: boolean;
}

/** Marks the first break of a swing, or its first sweep. Answers the market's direction after the candle. */
function testSwing(
  marks: StructureMark[],
  bar: Bar,
  tracked: TrackedPivot | undefined,
  bias: number,
): number {
  if (!tracked || tracked.broken) return bias;
  const { field, price, bar: origin } = tracked.pivot;
  const isHigh = field === 'h';
  if (isHigh ? bar.c > price : bar.c < price) {
    const direction = isHigh ? 1 : -1;
    const kind = bias === -direction ? 'CHoCH' : 'BOS';
    marks.push({ kind, time: origin.time, end: bar.time, price, bullish: isHigh });
    tracked.broken = true;
    return direction;
  }
  if (!tracked.swept && (isHigh ? bar.h > price : bar.l < price)) {
    const liquidity = isHigh ? 'BSL' : 'SSL';
    marks.push({
      kind: 'Liquidity Sweeps',
      liquidity,
      time: origin.time,
      end: bar.time,
      price,
      bullish: !isHigh,
    });
    tracked.swept = true;
  }
  return bias;
}

const track = (pivot: StructurePivot): TrackedPivot => ({ pivot, broken: false, swept: false });

/**
 * Follows the latest swing high and low through closed candles: breaks in the direction of the market (BOS), breaks
 * against it (CHoCH) and wicks beyond a swing (sweeps), in their order, then the swings that are still untouched.
 */
export function structureLiquidity(bars: readonly Bar[]): StructureMark[] {
  const marks: StructureMark[] = [];
  const pivots = chartStructurePivots(bars, 2, 2);
  const highs = pivots.filter(({ field }) => field === 'h');
  const lows = pivots.filter(({ field }) => field === 'l');
  let nextHigh = 0;
  let nextLow = 0;
  let high: TrackedPivot | undefined;
  let low: TrackedPivot | undefined;
  let bias = 0;

  for (let index = 0; index <= bars.length; index++) {
    if (highs[nextHigh]?.index === index - pivotDelay) high = track(highs[nextHigh++]);
    if (lows[nextLow]?.index === index - pivotDelay) low = track(lows[nextLow++]);
    // The swings that the last candles confirmed are open, though no candle has tested them.
    if (index === bars.length) break;
    if (!bias && high?.pivot.label === 'HH' && low?.pivot.label === 'HL') bias = 1;
    if (!bias && high?.pivot.label === 'LH' && low?.pivot.label === 'LL') bias = -1;
    bias = testSwing(marks, bars[index], high, bias);
    bias = testSwing(marks, bars[index], low, bias);
  }

  for (const tracked of [high, low]) {
    if (!tracked || tracked.broken || tracked.swept) continue;
    const { field, price, bar } = tracked.pivot;
    marks.push({ kind: field === 'h' ? 'BSL' : 'SSL', time: bar.time, price, bullish: field === 'h' });
  }
  return marks;
}
