import { trendSegments } from '../../chart/detectors/chart-trends';
import { highlight } from '../../chart/layers/figures';
import { nameLine } from '../../chart/layers/plot-texts';
import { drawProjected, drawSegments, timeSegment } from '../../chart/layers/segments';
import { drawStructureLabel } from '../../chart/layers/structure';
import { pivotFont } from '../../chart/palette';
import type { Surface } from '../../chart/types';
import { chartIndex } from '../../market-time/indicators/regression';
import { decimal } from '../../shell/formats';
import type { CueLine, CuePivot, VisualCue } from '../types';

/** Colours of what speaks for a rise and for a fall. */
export const bullColor = '#79e4ba';
export const bearColor = '#ff9eab';
/** Colours of zones and swings that hold the market up, and of what takes no side. */
const supportColor = '#8aefd1';
const neutralColor = '#b8c8db';

const lineWidth = 2;
const levelDash = [5, 3];
const rsiFormat = decimal({ maximumFractionDigits: 1 });

const placeOf = ({ bars, left, x }: Surface, time: number | undefined) =>
  time === undefined ? left : x(chartIndex(bars, time));

/** A horizontal price up to the right edge. */
export function drawLevel(surface: Surface, from: number, price: number, color: string): void {
  if (!Number.isFinite(price)) return;
  const height = surface.y(price);
  surface.line(from, height, surface.right, height, color, levelDash, lineWidth);
}

function drawLine(surface: Surface, { price, color = highlight, time, end }: CueLine, until: number): void {
  const { y, line, box } = surface;
  const from = placeOf(surface, time);
  if (end === undefined || end > until) {
    drawLevel(surface, from, price, color);
    return;
  }
  const to = placeOf(surface, end);
  line(from, y(price), to, y(price), color, levelDash, lineWidth);
  box(to - 2, y(price) - 2, 4, 4, color);
}

/** The lines of a cue that touch the chart's time. */
const shownLines = ({ bars }: Surface, { lines = [] }: VisualCue, until: number) =>
  lines.filter(
    ({ price, time = until, end = until }) => Number.isFinite(price) && time <= until && end >= bars[0].time,
  );

/** The horizontal prices of a cue. */
export function drawLines(surface: Surface, cue: VisualCue, until: number): void {
  for (const line of shownLines(surface, cue, until)) drawLine(surface, line, until);
}

/** The names of those prices; they come after all lines, which would else strike them through. */
export function nameLines(surface: Surface, cue: VisualCue, until: number): void {
  const { top, bottom, right, y } = surface;
  for (const { label, price, color = highlight } of shownLines(surface, cue, until)) {
    const line = y(price);
    if (!label || !(line >= top && line <= bottom)) continue;
    nameLine(surface, { text: label, x: right - 5, y: Math.max(top + 11, line - 4), line, color });
  }
}

/** The price band of a cue, from its start to the right edge. */
export function drawZone(surface: Surface, { zone }: VisualCue, until: number): void {
  if (!zone || (zone.time ?? until) > until) return;
  const { high, low, bullish, time } = zone;
  const color = bullish === undefined ? highlight : bullish ? supportColor : bearColor;
  const from = placeOf(surface, time);
  const { y, right, box } = surface;
  box(from, y(high), right - from, y(low) - y(high), `${color}28`);
  drawLevel(surface, from, high, color);
  drawLevel(surface, from, low, color);
}

/** The two swings between which price and RSI part, joined by a line. */
export function drawDivergence(surface: Surface, { rsiDivergence }: VisualCue, until: number): void {
  if (!rsiDivergence || rsiDivergence.last.time > until) return;
  const { bars, left, right, top, bottom, y, box, text } = surface;
  const { kind, direction, field, first, last } = rsiDivergence;
  const color = kind === 'non-confirmation' ? neutralColor : direction > 0 ? bullColor : bearColor;
  const segment = timeSegment(bars, first, last);
  if (segment) drawSegments(surface, [segment], color, [], lineWidth);
  for (const { time, price, rsi } of [first, last]) {
    if (time < bars[0].time || time > bars[bars.length - 1].time) continue;
    const place = placeOf(surface, time);
    const height = y(price);
    box(place - 3, height - 3, 6, 6, color);
    const centre = Math.min(right - 35, Math.max(left + 35, place));
    const baseline = Math.min(bottom - 4, Math.max(top + 12, field === 'h' ? height - 9 : height + 16));
    text(`RSI ${rsiFormat(rsi)}`, centre, baseline, { color, align: 'center' });
  }
}

/** Trend lines through their two swings, led on to the last candle. */
export function drawTrends(surface: Surface, { trends = [] }: VisualCue): void {
  for (const trend of trends)
    drawProjected(surface, trendSegments(trend, surface.bars, trend.next), highlight, levelDash, lineWidth);
}

function pivotColor({ label }: CuePivot): string {
  if (label === 'HH' || label === 'HL') return supportColor;
  return label === 'LH' || label === 'LL' ? bearColor : highlight;
}
const knownPivots = ({ pivots = [] }: VisualCue, until: number) => pivots.filter(({ time }) => time <= until);

/** The prices of the swings that a cue names. */
export function drawPivotLevels(surface: Surface, cue: VisualCue, until: number): void {
  const [{ time: first }] = surface.bars;
  for (const pivot of knownPivots(cue, until)) {
    const from = placeOf(surface, pivot.time < first ? undefined : pivot.time);
    drawLevel(surface, from, pivot.price, pivotColor(pivot));
  }
}

/** The names of those swings; their boxes may stand over the edge of the plot. */
export function drawPivotLabels(surface: Surface, cue: VisualCue, until: number): void {
  surface.context.font = pivotFont;
  for (const pivot of knownPivots(cue, until))
    drawStructureLabel(surface, pivot, placeOf(surface, pivot.time), pivotColor(pivot));
}
