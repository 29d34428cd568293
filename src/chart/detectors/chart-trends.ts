import { chartIndex } from '../../market-time/indicators/regression';
import { automaticTrendPivots, type SwingField } from '../../market-time/structure/patterns';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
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
  priceAt(time: number): number;
}

/** A trend line on the chart; positions are fractional places among the displayed candles. */
export interface TrendLine {
  field: SwingField;
  /** Label of the unit. */
  label: string;
  color: string;
  segments: [x1: number, price1: number, x2: number, price2: number, projected: boolean][];
}

/** The lines through the last two swing highs and the last two swing lows of closed candles. */
export function trendLineAnchors(closed: readonly Bar[]): TrendAnchor[] {
  return automaticTrendPivots(closed.slice(-pivotHistory)).flatMap(({ field, first, second }) => {
    if (!(first.time < second.time)) return [];
    const slope = (second[field] - first[field]) / (second.time - first.time);
    const priceAt = (time: number) => first[field] + slope * (time - first.time);
    return [{ field, first, second, direction: Math.sign(slope), priceAt }];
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
    return readAnchors(frame, source, cutoff, readBars, pivotHistory).flatMap(anchor => {
      const segments = lineSegments(anchor, bars);
      const { field } = anchor;
      return segments.length ? [{ field, label: frame.label, color: colors[field], segments }] : [];
    });
  });
}

/** Solid between the two swings, projected from there to the right edge. */
function lineSegments({ first, second, priceAt }: TrendAnchor, bars: readonly Bar[]): TrendLine['segments'] {
  const firstTime = bars[0].time;
  const lastTime = bars.at(-1)!.time;
  const right = bars.length - 1;
  if (first.time >= lastTime) return [];
  if (second.time <= firstTime) return [[0, priceAt(firstTime), right, priceAt(lastTime), true]];

  const start = Math.max(firstTime, first.time);
  const end = Math.min(lastTime, second.time);
  const from = chartIndex(bars, start);
  const to = chartIndex(bars, end);
  const segments: TrendLine['segments'] = [[from, priceAt(start), to, priceAt(end), false]];
  if (to < right && to > from) segments.push([to, priceAt(end), right, priceAt(lastTime), true]);
  return segments;
}
