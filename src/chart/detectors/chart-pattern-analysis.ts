import { chartStructurePivots, type StructurePivot } from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import {
  boundedFigure,
  doubleTurn,
  type FigurePoint,
  type FigureShape,
  type FigureWindow,
  headAndShoulders,
  maxBarsSincePivot,
} from './chart-figures';
import { cupAndHandle } from './cup-and-handle';

/** Name of the chart figures among the overlays of a unit. */
export const chartPatternOverlay = 'Figures chartistes';

/** Fewest closed candles in which a figure can be found. */
export const minimumPatternBars = 9;

/** Names of the figures, in the order of the menus; the settings store them. */
export const chartPatternTypes: readonly string[] = [
  'Double sommet',
  'Double creux',
  'Épaule-tête-épaule',
  'Épaule-tête-épaule inversée',
  'Triangle ascendant',
  'Triangle descendant',
  'Triangle symétrique',
  'Rectangle',
  'Biseau ascendant',
  'Biseau descendant',
  'Canal ascendant',
  'Canal descendant',
  'Cup and Handle · tasse avec anse',
];

/** A price at a time. */
export interface ChartPatternPoint {
  time: number;
  price: number;
}

/** A chart figure that the price has broken out of, or in which it still moves. */
export interface ChartPattern {
  name: string;
  /** 1 broken upward, -1 downward, 0 still forming. */
  direction: 1 | -1 | 0;
  /** After a breakout: the price of the broken bound there, and the start of the candle that broke it. */
  level?: number;
  time?: number;
  /** Volume of the breakout candle over the mean of those before it, where enough volumes are known. */
  volumeRatio?: number;
  /** Whether the volume confirms the breakout of a cup with handle. */
  volumeConfirmed?: boolean;
  /** While forming: the bounds at the newest candle, and the one that a figure with a direction has to break. */
  upper?: number;
  lower?: number;
  neckline?: number;
  /** Start of the last candle that defines the figure. */
  anchorTime: number;
  /** The upper and the lower bound, each from its start to its end. */
  bounds: [from: ChartPatternPoint, to: ChartPatternPoint][];
  pivots?: ChartPatternPoint[];
  formation?: 'cup-handle';
  cupDepth?: number;
  handleDepth?: number;
}

const historyLength = 80;
/** Candles that a swing needs on both sides. */
const pivotWidth = 2;
/** Newest candles that tell the typical range. */
const rangeBars = 40;
/** Candles after which a breakout is no longer news. */
const recentBreakoutBars = 8;
const volumeBars = 20;
const leastVolumes = 5;
const confirmingVolume = 1.5;

/** What the price has made of a figure: broken out at a candle, or still inside at the newest one. */
interface PatternState {
  side: 1 | -1 | 0;
  end: number;
}

/** Follows a figure forward from its last candle; nothing once it is stale, crossed or invalidated. */
function patternState({ candles, range }: FigureWindow, shape: FigureShape): PatternState | undefined {
  const { last, upper, lower, direction, cup } = shape;
  const newest = candles.length - 1;
  const buffer = 0.05 * range;
  if (newest - last > maxBarsSincePivot) return undefined;
  for (let index = last + 1; index <= newest; index++) {
    if (upper(index) <= lower(index)) return undefined;
    const { c } = candles[index];
    const side = c > upper(index) + buffer ? 1 : c < lower(index) - buffer ? -1 : 0;
    if (!side) continue;
    if (newest - index >= recentBreakoutBars || (direction && side !== direction)) return undefined;
    const isLost = cup && candles.some((bar, later) => later > index && bar.c < lower(later) - buffer);
    return isLost ? undefined : { side, end: index };
  }
  return { side: 0, end: newest };
}

function volumeRatio(candles: readonly Bar[], index: number): number | undefined {
  const isKnown = (volume: number | undefined): volume is number => Number.isFinite(volume) && volume! >= 0;
  const before = candles
    .slice(Math.max(0, index - volumeBars), index)
    .map(({ v }) => v)
    .filter(isKnown);
  const { v } = candles[index];
  const total = before.reduce((sum, volume) => sum + volume, 0);
  return before.length >= leastVolumes && total > 0 && isKnown(v) ? (v * before.length) / total : undefined;
}

function describe({ candles }: FigureWindow, shape: FigureShape, { side, end }: PatternState): ChartPattern {
  const { name, first, last, upper, lower, direction, pivots, cup } = shape;
  const point = (index: number, price: number) => ({ time: candles[index].time, price });
  const pattern: ChartPattern = {
    name,
    direction: side,
    anchorTime: candles[last].time,
    bounds: [
      [point(first, upper(first)), point(end, upper(end))],
      [point(cup?.rightRim ?? first, lower(cup?.rightRim ?? first)), point(end, lower(end))],
    ],
  };
  if (pivots) pattern.pivots = pivots.map(({ index, price }) => point(index, price));
  if (cup) {
    pattern.formation = 'cup-handle';
    pattern.cupDepth = cup.depth;
    pattern.handleDepth = cup.handleDepth;
    pattern.pivots!.push(point(end, candles[end].c));
  }
  if (side) {
    pattern.level = side > 0 ? upper(end) : lower(end);
    pattern.time = candles[end].time;
    const ratio = volumeRatio(candles, end);
    if (ratio !== undefined) pattern.volumeRatio = ratio;
    if (cup && ratio !== undefined) pattern.volumeConfirmed = ratio >= confirmingVolume;
  } else {
    pattern.upper = upper(end);
    pattern.lower = lower(end);
    if (direction) pattern.neckline = direction > 0 ? pattern.upper : pattern.lower;
  }
  return pattern;
}

/** The candles with their typical range and swings; nothing when they are too few or have no range. */
function windowOf(
  candles: readonly Bar[],
  pivots: readonly StructurePivot[],
  start: number,
): FigureWindow | undefined {
  if (candles.length < minimumPatternBars) return undefined;
  const recent = candles.slice(-rangeBars);
  const range = recent.reduce((sum, { h, l }) => sum + h - l, 0) / recent.length;
  if (!(range > 0)) return undefined;
  const highs: FigurePoint[] = [];
  const lows: FigurePoint[] = [];
  for (const { index: place, price, field } of pivots) {
    const index = place - start;
    // A swing needs its neighbours on both sides inside the window.
    if (index >= pivotWidth && index < candles.length - pivotWidth)
      (field === 'h' ? highs : lows).push({ index, price });
  }
  return { candles, range, highs, lows };
}

/** The figures of a window that still count, with what the price has made of them. */
function standingFigures(window: FigureWindow, separateTurns: boolean): [FigureShape, PatternState][] {
  const shapes: (FigureShape | undefined)[] = [];
  for (const side of [-1, 1] as const) {
    const head = headAndShoulders(window, side);
    shapes.push(head);
    if (!head || separateTurns) shapes.push(doubleTurn(window, side));
  }
  shapes.push(boundedFigure(window), cupAndHandle(window));
  return shapes.flatMap((shape): [FigureShape, PatternState][] => {
    const state = shape && patternState(window, shape);
    return state ? [[shape, state]] : [];
  });
}

/**
 * The chart figures of the newest closed candles: breakouts first, then those still forming, the newest first. With
 * `separateTurns` the turns of a head and shoulders may also be a double top or bottom.
 */
export function analyzeChartPatterns(closed: readonly Bar[], separateTurns = false): ChartPattern[] {
  const candles = closed.slice(-historyLength);
  const window = windowOf(candles, chartStructurePivots(candles, pivotWidth, pivotWidth), 0);
  if (!window) return [];
  const timeOf = ({ time, anchorTime }: ChartPattern) => time ?? anchorTime;
  return standingFigures(window, separateTurns)
    .map(([shape, state]) => describe(window, shape, state))
    .sort((a, b) => Math.abs(b.direction) - Math.abs(a.direction) || timeOf(b) - timeOf(a));
}

/** The latest occurrence of each named figure within the last 24 candles. */
export function recentChartPatterns(
  closed: readonly Bar[],
  names: readonly string[] = chartPatternTypes,
): ChartPattern[] {
  const wanted = new Set(names);
  const found = analyzeChartPatterns(closed, true).filter(({ name }) => wanted.delete(name));

  // An older figure is found at the close that broke it: in the window that ends with that candle.
  const history = closed.slice(-(historyLength + maxBarsSincePivot));
  const pivots = chartStructurePivots(history, pivotWidth, pivotWidth);
  for (let offset = 1; offset <= maxBarsSincePivot && wanted.size; offset++) {
    const count = history.length - offset;
    if (count < minimumPatternBars) break;
    const start = Math.max(0, count - historyLength);
    const window = windowOf(history.slice(start, count), pivots, start);
    if (!window) continue;
    for (const [shape, state] of standingFigures(window, true)) {
      if (!state.side || start + state.end !== count - 1 || !wanted.has(shape.name)) continue;
      const isLost = shape.cup && history.slice(count).some(({ c }) => c < shape.lower(state.end));
      if (isLost) continue;
      wanted.delete(shape.name);
      found.push(describe(window, shape, state));
    }
  }
  return found;
}
