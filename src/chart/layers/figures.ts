import { rollingHistoryTime } from '../../feeds/shown-bounds';
import { firstBarFrom } from '../../market-time/candles/bars';
import { chartIndex } from '../../market-time/indicators/regression';
import { barEnd, barEndExclusive } from '../../market-time/time/clock';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import {
  type CandlestickPattern,
  candlestickCaption,
  candlestickOverlay,
  candlestickTypes,
  detectCandlestickPatterns,
} from '../detectors/candlestick-patterns';
import {
  type ChartPattern,
  type ChartPatternPoint,
  chartPatternOverlay,
  chartPatternTypes,
  recentChartPatterns,
} from '../detectors/chart-pattern-analysis';
import { createPatternGuides, type PatternDetector, type PatternGuide } from '../detectors/pattern-guides';
import { palette } from '../palette';
import { knownUntil } from '../series/viewed-time';
import { type ChartInput, type ChartLayer, type OverlayChoice, type Surface, slots } from '../types';
import { isFree, namesThatFit, writeAt } from './plot-texts';
import { clipToPlot, drawSegments, timeSegment } from './segments';
import { unitDeps } from './unit-deps';

/** Colour of what the trader's attention is led to. */
export const highlight = '#9be4ff';
const undecided = '#b8c8db';
const captionFont = 'bold 10px system-ui';
const figureFont = '11px system-ui';
/** Newest candles of a unit on which a candlestick pattern may end. */
const candlestickLookback = 90;

type FigureGuide = PatternGuide<ChartPattern>;
type CandlestickGuide = PatternGuide<CandlestickPattern>;

/** The types that the trader ticked for an overlay on a unit; nothing while all are. The same list while unchanged. */
export type FigureTypes = (overlay: string, unitKey: string) => readonly string[] | undefined;

/** What is drawn of a chart figure. */
export type DrawnFigure = Pick<ChartPattern, 'name' | 'direction' | 'bounds' | 'pivots' | 'level' | 'time'> &
  Partial<Pick<ChartPattern, 'anchorTime'>>;

/** What is drawn of a candlestick pattern. */
export interface DrawnCandlestick
  extends Pick<
    CandlestickPattern,
    'name' | 'category' | 'direction' | 'high' | 'low' | 'invalid' | 'confirmedAt'
  > {
  first: Pick<Bar, 'time'>;
  last: Pick<Bar, 'time' | 'endTime'>;
}

/** Names a figure of a unit among all that a drawing may show. */
export function figureKey({ key }: Pick<Frame, 'key'>, { name, anchorTime }: DrawnFigure): string {
  return [key, name, anchorTime].join(':');
}

/** Names the candles of a candlestick pattern of a unit. */
export function candlestickKey(
  { key }: Pick<Frame, 'key'>,
  { first, last }: { first: Pick<Bar, 'time'>; last: Pick<Bar, 'time'> },
): string {
  return [key, first.time, last.time].join(':');
}

/** Chart figures and candlestick patterns of all units that show them, without those of a focus. */
export function figuresLayer(types: FigureTypes): ChartLayer {
  let overlays: OverlayChoice = {};
  const guides = <Pattern>(
    overlay: string,
    all: readonly string[],
    detect: PatternDetector<Pattern>['detect'],
  ) =>
    createPatternGuides<Pattern>({
      isChosen: key => overlays[key]?.includes(overlay) ?? false,
      types: key => types(overlay, key) ?? all,
      detect,
    });
  const readFigures = guides(chartPatternOverlay, chartPatternTypes, recentChartPatterns);
  const everyCandlestick = candlestickTypes.map(({ id }) => id);
  const readCandlesticks = guides(candlestickOverlay, everyCandlestick, (bars, ids, tickSize) =>
    detectCandlestickPatterns(bars, { types: ids, tickSize, lookback: candlestickLookback }),
  );

  return {
    id: 'figures',
    order: 50,
    plan(input, { focus }) {
      ({ overlays } = input);
      const focused = focus?.figures;
      const figures = readUnits(input, chartPatternOverlay, types, readFigures).filter(
        ({ frame, pattern }) => !focused?.has(figureKey(frame, pattern)),
      );
      const found = readUnits(input, candlestickOverlay, types, readCandlesticks);
      const candlesticks = placeCandlesticks(input, found).filter(({ key }) => !focused?.has(key));
      if (!figures.length && !candlesticks.length) return undefined;
      return {
        paint: [
          [slots.figures, surface => drawFigures(surface, figures, knownUntil(input) - 1)],
          [slots.candlesticks, surface => drawCandlesticks(surface, candlesticks)],
        ],
      };
    },
  };
}

/** The patterns of all units that show them, looked for again when one of their candles has closed. */
function readUnits<Pattern>(
  input: ChartInput,
  overlay: string,
  types: FigureTypes,
  read: ReturnType<typeof createPatternGuides<Pattern>>,
): readonly PatternGuide<Pattern>[] {
  const { overlays, market, now, replay, cutoff } = input;
  const units = indicatorFrames.filter(({ key }) => overlays[key]?.includes(overlay));
  if (!units.length) return [];
  const minute = market?.series.get('1m');
  const clock = !replay && minute ? rollingHistoryTime(minute, now) : now;
  const deps = [...unitDeps(input, [overlay]), ...units.map(({ key }) => types(overlay, key))];
  return input.memo(overlay, deps, () =>
    units.flatMap(frame => read(frame, market, frame.rolling ? clock : now, cutoff)),
  );
}

/** Where a displayed candle ends; one that ends where it starts lasts a moment. */
function displayedEnd(unit: Frame | undefined, bar: Bar): number {
  const end = unit ? barEndExclusive(unit, bar) : barEnd(undefined, bar);
  return end > bar.time ? end : bar.time + 1;
}

/** The first and the last displayed candle that share time with a span. */
export function candlesWithin(
  { bars, frame }: Pick<Surface, 'bars' | 'frame'>,
  start: number,
  end: number,
): [first: number, last: number] | undefined {
  let first = Math.max(0, firstBarFrom(bars, start + 1) - 1);
  while (first < bars.length && displayedEnd(frame, bars[first]) <= start) first++;
  const last = firstBarFrom(bars, end) - 1;
  return first <= last ? [first, last] : undefined;
}

function drawFigures(surface: Surface, guides: readonly FigureGuide[], until: number): void {
  const { bars, frame: unit } = surface;
  const chartEnd = displayedEnd(unit, bars[bars.length - 1]);
  clipToPlot(surface);
  for (const { frame, pattern } of guides) {
    const [from, to] = pattern.bounds[0];
    if (to.time < bars[0].time || from.time >= chartEnd) continue;
    const state = pattern.direction ? '' : ' · En formation';
    drawFigureGuide(surface, pattern, until, `${pattern.name} · ${frame.label}${state}`, frame.label);
  }
}

/**
 * Draws the bounds, the swings and the breakout of a chart figure. Nothing later than `until` is known. With a label
 * the colour tells the direction and dashes a figure that still forms; without one it is highlighted. `unit` is the
 * label of its unit, the second part of that label.
 */
export function drawFigureGuide(
  surface: Surface,
  { direction, bounds, pivots = [], level, time }: DrawnFigure,
  until: number,
  label?: string,
  unit?: string,
): void {
  const { bars, left, right, top, bottom, x, y, line, box } = surface;
  const color = label && direction ? (direction > 0 ? palette.up : palette.down) : highlight;
  const isDashed = label ? !direction : pivots.length > 0;
  const dash = isDashed ? [5, 3] : [];
  const draw = (
    lines: readonly (readonly [from: ChartPatternPoint, to: ChartPatternPoint])[],
    dashes: number[],
  ) =>
    drawSegments(
      surface,
      lines.map(([from, to]) => timeSegment(bars, from, to)).filter(segment => segment !== undefined),
      color,
      dashes,
      2,
    );
  draw(bounds, dash);
  draw(
    pivots.slice(1).map((to, index) => [pivots[index], to] as const),
    label ? dash : [],
  );

  const placeOf = (moment: number) => x(chartIndex(bars, moment));
  if (level !== undefined && Number.isFinite(level) && time !== undefined && time <= until) {
    if (label) box(placeOf(time) - 2, y(level) - 2, 4, 4, color);
    else line(placeOf(time), y(level), right, y(level), color, [5, 3], 2);
  }
  if (!label || !bounds.length) return;
  const [, end] = bounds[0];
  const baseline = Math.min(bottom - 4, Math.max(top + 12, y(end.price) - 6));
  for (const { text, width } of namesThatFit(surface, { text: label, unit }, figureFont, 0.9)) {
    const start = Math.min(right - width - 6, Math.max(left + 4, placeOf(end.time)));
    const place = { left: start, right: start + width, top: baseline - 10, bottom: baseline + 2 };
    if (!isFree(surface, place)) continue;
    writeAt(surface, text, place, color, figureFont);
    return;
  }
}

/** Patterns that say something come first, then the longer ones: they get the free places for their names. */
function rankOf({ pattern: { direction, invalid, confirmedAt, length } }: CandlestickGuide): number {
  return (direction && !invalid && confirmedAt !== undefined ? 10 : 0) + length;
}

/** A candlestick pattern over the displayed candles. */
interface PlacedCandlestick {
  key: string;
  name: string;
  pattern: DrawnCandlestick;
  places: readonly [first: number, last: number];
}

/** The best pattern of each run of candles in view. There may be a thousand, and a trade moves none of them. */
function placeCandlesticks(
  { bars, unit, memo }: ChartInput,
  guides: readonly CandlestickGuide[],
): readonly PlacedCandlestick[] {
  if (!guides.length) return [];
  const newest = bars.at(-1);
  const view = [unit, bars.length, bars[0]?.time, newest?.time, newest && displayedEnd(unit, newest)];
  return memo('placed candlesticks', [guides, ...view], () => {
    const placed = new Map<string, PlacedCandlestick>();
    for (const { frame, pattern } of guides.toSorted((a, b) => rankOf(b) - rankOf(a))) {
      const key = candlestickKey(frame, pattern);
      const places = !placed.has(key) && candlesOf({ bars, frame: unit }, pattern, frame);
      if (places) placed.set(key, { key, name: `${pattern.name} · ${frame.label}`, pattern, places });
    }
    return [...placed.values()];
  });
}

const candlesOf = (shown: Pick<Surface, 'bars' | 'frame'>, { first, last }: DrawnCandlestick, frame: Frame) =>
  candlesWithin(shown, first.time, barEndExclusive(frame, last));

function drawCandlesticks(surface: Surface, candlesticks: readonly PlacedCandlestick[]): void {
  for (const { pattern, places, name } of candlesticks) drawCandlestickBox(surface, pattern, places, name);
}

/** Draws a box around the candles of a pattern of `frame`; without a name its whole meaning is written. */
export function drawCandlestickGuide(
  surface: Surface,
  pattern: DrawnCandlestick,
  frame: Frame,
  name?: string,
): void {
  const places = candlesOf(surface, pattern, frame);
  if (places) drawCandlestickBox(surface, pattern, places, name);
}

function drawCandlestickBox(
  surface: Surface,
  pattern: DrawnCandlestick,
  places: PlacedCandlestick['places'],
  name?: string,
): void {
  const { context, left, right, top, bottom, spacing, x, y, measure } = surface;
  const { high, low, direction, invalid, confirmedAt } = pattern;
  const reach = 0.43 * spacing;
  const from = Math.max(left, x(places[0]) - reach);
  const to = Math.min(right, x(places[1]) + reach);
  const above = Math.max(top, y(high) - 3);
  const below = Math.min(bottom, y(low) + 3);
  if (!(from < to && above < below)) return;
  const color = invalid || !direction ? undecided : direction > 0 ? palette.up : palette.down;
  if (!surface.isOutside(above - 2, below + 2)) {
    context.strokeStyle = color;
    context.lineWidth = name ? 1.25 : 2;
    context.setLineDash(confirmedAt === undefined && !invalid ? [4, 3] : []);
    context.strokeRect(from, above, to - from, below - above);
    context.setLineDash([]);
  }

  const caption = name ?? candlestickCaption(pattern);
  const width = measure(caption, captionFont);
  if (width >= right - left - 8) return;
  const start = Math.min(right - width - 5, Math.max(left + 4, from + 3));
  const baseline = above - top > 17 ? above - 5 : Math.min(bottom - 3, above + 13);
  const place = { left: start, right: start + width, top: baseline - 10, bottom: baseline + 2 };
  if (isFree(surface, place)) writeAt(surface, caption, place, color, captionFont);
}
