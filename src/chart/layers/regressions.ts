import {
  linearRegression,
  type RegressionLine,
  regressionLength,
} from '../../market-time/indicators/regression';
import { barEnd } from '../../market-time/time/clock';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { chartBars } from '../chart-data';
import { barSteps } from '../indicators/bar-steps';
import { chartIndicatorBars } from '../indicators/closed-study';
import { palette } from '../palette';
import { type ChartInput, type ChartLayer, slots } from '../types';
import { clipToPlot, drawProjected, type Segment, timeSegment } from './segments';
import { writeStatus } from './status-text';

const lineWidth = 1.75;

/** The regression line of one unit, or why there is none. */
export interface RegressionOverlay extends Frame {
  segments: Segment[];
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
      let segments: Segment[] = [];
      if (bars.length > 1)
        segments =
          frame.key === chartKey ? ownSegments(bars, line) : unitSegments(bars, line, frame, current);
      const { slope } = line;
      const color = slope > 0 ? palette.up : slope < 0 ? palette.down : palette.flat;
      return { ...frame, segments, color, status: segments.length ? '' : 'Hors de la plage visible' };
    });
}

const priceAt = ({ startPrice, slope }: RegressionLine, place: number) => startPrice + slope * place;

/** On its own unit a line runs from candle to candle, whatever time lies between them. */
function ownSegments(bars: readonly Bar[], line: RegressionLine): Segment[] {
  const places = new Map(bars.map((bar, index) => [bar, index]));
  return line.bars.slice(1).flatMap((to, i): Segment[] => {
    const x1 = places.get(line.bars[i]);
    const x2 = places.get(to);
    return x1 !== undefined && x2 !== undefined && x1 < x2
      ? [[x1, priceAt(line, i), x2, priceAt(line, i + 1)]]
      : [];
  });
}

/** On another unit a line runs by the time of its candles, and leads on over the forming one. */
function unitSegments(bars: readonly Bar[], line: RegressionLine, frame: Frame, forming?: Bar): Segment[] {
  const points = line.bars.map(({ time }, place) => ({ time, price: priceAt(line, place) }));
  const segments = points
    .slice(1)
    .map((to, i) => timeSegment(bars, points[i], to))
    .filter(segment => segment !== undefined);
  const last = points[points.length - 1];
  if (frame.key === 'tick' || !forming || !(forming.time > last.time)) return segments;
  const steps = barSteps(line.bars);
  const pointAt = (time: number) => ({ time, price: priceAt(line, steps(time, forming.time)) });
  const end = forming.endTime ?? (frame.unit ? barEnd(frame, forming) : forming.time);
  const from = pointAt(Math.max(last.time, bars[0].time));
  const lead = timeSegment(bars, from, pointAt(Math.min(end, bars[bars.length - 1].time)));
  if (lead) segments.push([lead[0], lead[1], lead[2], lead[3], true]);
  return segments;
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
              for (const { segments, color = palette.flat } of shown)
                drawProjected(surface, segments, color, [4, 4], lineWidth);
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

/** The candles on screen come from here: the line finds its own among them. */
function ownSource({ unit, source, cutoff }: ChartInput): RegressionSource {
  if (!unit) return source;
  return { closed: chartIndicatorBars(unit, source, cutoff, chartBars, regressionLength) };
}
