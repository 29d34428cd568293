import { barEnd } from '../../market-time/clock';
import { indicatorFrames } from '../../market-time/frames';
import {
  chartIndex,
  linearRegression,
  type RegressionLine,
  regressionLength,
} from '../../market-time/regression';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { chartBars } from '../chart-data';
import { chartIndicatorBars } from '../closed-study';
import { palette } from '../palette';
import { type ChartInput, type ChartLayer, type Surface, slots } from '../types';
import { clipToPlot, drawSegments, type Segment } from './segments';
import { writeStatus } from './status-text';

const lineWidth = 1.75;

/** Part of a regression line on the chart; the fifth entry marks what leads on over the forming candle. */
export type RegressionSegment = readonly [...Segment, projected?: true];

/** The regression line of one unit, or why there is none. */
export interface RegressionOverlay extends Frame {
  segments: RegressionSegment[];
  /** Absent without a line. */
  color?: string;
  /** Empty when something is drawn. */
  status: string;
}

/** The bars that regression lines are read from. */
type RegressionSource = Pick<BarSeries, 'closed' | 'current'>;

/** The regression lines of the chosen units, placed among the displayed candles. */
export function chartRegressions(
  bars: readonly Bar[],
  series: ReadonlyMap<string, RegressionSource>,
  selection: readonly string[],
  chartKey: string,
): RegressionOverlay[] {
  return indicatorFrames
    .filter(({ key }) => selection.includes(key))
    .map(frame => {
      const { closed = [], current } = series.get(frame.key) ?? {};
      const line = linearRegression(closed);
      if (!line) return { ...frame, segments: [], status: 'Historique insuffisant' };
      const isOwn = frame.key === chartKey;
      const segments = bars.length < 2 ? [] : isOwn ? ownSegments(bars, line) : unitSegments(bars, line);
      if (!isOwn && frame.key !== 'tick' && current) segments.push(...projection(bars, line, frame, current));
      const { slope } = line;
      const color = slope > 0 ? palette.up : slope < 0 ? palette.down : palette.flat;
      return { ...frame, segments, color, status: segments.length ? '' : 'Hors de la plage visible' };
    });
}

const priceAt = ({ startPrice, slope }: RegressionLine, place: number) => startPrice + slope * place;

/** On its own unit a line runs from candle to candle, whatever time lies between them. */
function ownSegments(bars: readonly Bar[], line: RegressionLine): RegressionSegment[] {
  const places = new Map(bars.map((bar, index) => [bar, index]));
  return line.bars.slice(1).flatMap((to, i): RegressionSegment[] => {
    const x1 = places.get(line.bars[i]);
    const x2 = places.get(to);
    return x1 !== undefined && x2 !== undefined && x1 < x2
      ? [[x1, priceAt(line, i), x2, priceAt(line, i + 1)]]
      : [];
  });
}

function unitSegments(bars: readonly Bar[], line: RegressionLine): RegressionSegment[] {
  const [first, last] = [bars[0].time, bars[bars.length - 1].time];
  return line.bars.slice(1).flatMap((to, i): RegressionSegment[] => {
    const from = line.bars[i];
    const start = Math.max(first, from.time);
    const end = Math.min(last, to.time);
    if (!(start < end)) return [];
    const price = (time: number) => priceAt(line, i + (time - from.time) / (to.time - from.time));
    return [[chartIndex(bars, start), price(start), chartIndex(bars, end), price(end)]];
  });
}

/** The line reaches its next value where the forming candle starts, and keeps that pace to its end. */
function projection(
  bars: readonly Bar[],
  line: RegressionLine,
  frame: Frame,
  forming: Bar,
): RegressionSegment[] {
  const place = regressionLength - 1;
  const anchor = line.bars[place].time;
  if (bars.length < 2 || !(forming.time > anchor)) return [];
  const formingEnd = forming.endTime ?? (frame.unit ? barEnd(frame, forming) : forming.time);
  const start = Math.max(anchor, bars[0].time);
  const end = Math.min(bars[bars.length - 1].time, formingEnd);
  if (!(start < end)) return [];
  const price = (time: number) => priceAt(line, place + (time - anchor) / (forming.time - anchor));
  return [[chartIndex(bars, start), price(start), chartIndex(bars, end), price(end), true]];
}

/** Says under the chart which regression lines are missing and why. */
export function updateRegressionStatus(lines: readonly RegressionOverlay[]): void {
  const missing = lines.filter(({ status }) => status);
  writeStatus(
    'chart-regression-status',
    missing.map(({ label, status }) => `${label} · ${status}`).join(' / '),
  );
}

/** The regression lines of the units that `selected` names. */
export function regressionsLayer(selected: () => readonly string[]): ChartLayer {
  let lines: readonly RegressionOverlay[] = [];
  return {
    id: 'regressions',
    order: 50,
    plan(input) {
      const selection = selected();
      if (!selection.length) return undefined;
      const { bars, series, unitKey } = input;
      const sources = new Map<string, RegressionSource>(series).set(unitKey, ownSource(input));
      const shown = chartRegressions(bars, sources, selection, unitKey);
      lines = shown;
      return {
        prices: shown.flatMap(({ segments }) => segments.flatMap(([, from, , to]) => [from, to])),
        paint: [
          [
            slots.regressions,
            surface => {
              clipToPlot(surface);
              for (const line of shown) drawRegression(surface, line);
            },
          ],
        ],
      };
    },
    after() {
      updateRegressionStatus(lines);
      lines = [];
    },
  };
}

function drawRegression(surface: Surface, { segments, color = palette.flat }: RegressionOverlay): void {
  const part = (projected: boolean) =>
    segments
      .filter(segment => (segment[4] ?? false) === projected)
      .map(([x1, from, x2, to]): Segment => [x1, from, x2, to]);
  drawSegments(surface, part(false), color, [], lineWidth);
  drawSegments(surface, part(true), color, [4, 4], lineWidth);
}

/** The candles on screen come from here: the line finds its own among them. */
function ownSource({ unit, source, cutoff }: ChartInput): RegressionSource {
  if (!unit) return source;
  return { closed: chartIndicatorBars(unit, source, cutoff, chartBars, regressionLength) };
}
