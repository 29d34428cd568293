import { firstBarFrom } from '../../market-time/candles/bars';
import { automaticTrendPivots, type SwingField } from '../../market-time/structure/patterns';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
import { barSteps } from '../indicators/bar-steps';
import { type BarReader, closedStudy } from '../indicators/closed-study';
import type { OverlayChoice } from '../types';

/** Name of the automatic trend lines among the overlays of a unit. */
export const trendLineOverlay = 'Lignes de tendance';

/** Newest closed candles in which the swings are looked for. */
const pivotHistory = 240;

const colors = { h: '#5a8bff', l: '#52b4ff' };

/** The line through the last two swings of one side. */
export interface TrendAnchor {
  field: SwingField;
  first: Bar;
  second: Bar;
  /** Sign of the slope. */
  direction: number;
  /** How far the line has come at a time, from 0 at the first swing over 1 at the second. */
  wayTo(time: number, next?: number): number;
  /** Who asks about the bar after the closed ones says when it began: `next`. */
  priceAt(time: number, next?: number): number;
}

/** A trend line on the chart; positions are fractional places among the displayed candles. */
export interface TrendLine {
  field: SwingField;
  /** Label of the unit. */
  label: string;
  color: string;
  segments: [x1: number, price1: number, x2: number, price2: number, projected: boolean][];
}

/**
 * The lines through the last two swing highs and the last two swing lows of closed candles. They move by the same amount
 * from each candle to the next, however long the market rests between them.
 */
export function trendLineAnchors(closed: readonly Bar[]): TrendAnchor[] {
  const bars = closed.slice(-pivotHistory);
  const steps = barSteps(bars);
  return automaticTrendPivots(bars).flatMap(({ field, first, second }) => {
    if (!(first.time < second.time)) return [];
    const start = bars.lastIndexOf(first);
    const length = bars.lastIndexOf(second) - start;
    const rise = second[field] - first[field];
    const wayTo: TrendAnchor['wayTo'] = (time, next) => (steps(time, next) - start) / length;
    const priceAt: TrendAnchor['priceAt'] = (time, next) => first[field] + rise * wayTo(time, next);
    return [{ field, first, second, direction: Math.sign(rise), wayTo, priceAt }];
  });
}

const readAnchors = closedStudy(trendLineAnchors);

/** The trend lines of all units that show them, placed among the displayed candles. */
export function chartTrendLines(
  bars: readonly Bar[],
  series: ReadonlyMap<string, BarSeries>,
  selection: Readonly<OverlayChoice>,
  currentSeries: BarSeries | undefined,
  chartKey: string,
  cutoff: number,
  readBars: BarReader,
): TrendLine[] {
  if (bars.length < 2 || !(bars[0].time < bars.at(-1)!.time)) return [];
  return indicatorFrames.flatMap(frame => {
    if (!selection[frame.key]?.includes(trendLineOverlay)) return [];
    const source = frame.key === chartKey ? currentSeries : series.get(frame.key);
    if (!source) return [];
    const next = readBars(source, 1, cutoff).at(0)?.time;
    return readAnchors(frame, source, cutoff, readBars, pivotHistory).flatMap(anchor => {
      const segments = trendSegments(anchor, bars, next);
      const { field } = anchor;
      return segments.length ? [{ field, label: frame.label, color: colors[field], segments }] : [];
    });
  });
}

/** Difference of pace below which a line goes straight on. */
const straight = 1e-9;

/**
 * A trend line over displayed candles of any unit, up to the last one: solid between its two swings, projected from
 * there. It has a corner only where a displayed candle holds less of its unit than the others. `next` is the start of
 * the candle after those that made the line.
 */
export function trendSegments(
  { field, first, second, wayTo }: TrendAnchor,
  bars: readonly Bar[],
  next?: number,
): TrendLine['segments'] {
  const segments: TrendLine['segments'] = [];
  const rise = second[field] - first[field];
  let pace = Number.NaN;
  function add(x1: number, from: number, x2: number, to: number): void {
    const isProjected = from >= 1;
    const before = segments.at(-1);
    const ownPace = (to - from) / (x2 - x1);
    const end = first[field] + rise * to;
    if (before?.[4] === isProjected && Math.abs(ownPace - pace) < straight) {
      before[2] = x2;
      before[3] = end;
      return;
    }
    segments.push([x1, first[field] + rise * from, x2, end, isProjected]);
    pace = ownPace;
  }

  const start = Math.max(1, firstBarFrom(bars, first.time));
  let from = bars.length > start ? wayTo(bars[start - 1].time, next) : 0;
  for (let x = start; x < bars.length; x++) {
    const to = wayTo(bars[x].time, next);
    const placeOf = (way: number) => x - (to - way) / (to - from);
    // The swings of a shorter unit lie between two candles.
    const begin = Math.max(0, from);
    if (begin < 1 && to > 1) {
      add(placeOf(begin), begin, placeOf(1), 1);
      add(placeOf(1), 1, x, to);
    } else if (to > 0) add(to > from ? placeOf(begin) : x - 1, begin, x, to);
    from = to;
  }
  return segments;
}
