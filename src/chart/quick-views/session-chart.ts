/*
 * Draws a compact candle chart in one pass and returns its layout. The sizes of price labels and
 * lanes are settled first, since they fix the plot; the result goes into a `Sketch` that the
 * drawing steps share. Candles stand side by side by index, unless a reaction window or fills ask
 * for a true time scale. The steps run from back to front: tint, grid, candles, publication,
 * fills, labels, cursor.
 */
import type { Bar, Frame } from '../../market-time/types';
import { minuteClock, number, preciseClock, replaySessionDate, tradeDayClock } from '../../shell/formats';
import type { ChartView } from '../chart-view';
import { plotY } from '../chart-view';
import { type Lane, laneHeight, laneTops, plotLeft, priceScale } from '../geometry';
import { axisFont, palette } from '../palette';
import { clearCanvas, createPen, type Pen } from '../surface';
import type { ChartLayout, ChartPlot, Columns } from '../types';

/** The stretch of time around a publication. */
export interface ReactionWindow {
  /**
   * With a window these two times are the edges of the plot. A publication at `end` itself gets no
   * line.
   */
  from: number;
  end: number;
  /** Price before the publication. */
  reference?: number;
  /** "minute" when only the minute of the publication is known. */
  precision?: string;
}

/** A fill on a compact chart; without a direction it is drawn as a dot. */
export interface ExecutionMark {
  time: number;
  price: number;
  /**
   * 1 points up and -1 down; the size of the number scales the triangle.
   */
  direction?: number;
  color: string;
  label: string;
}

/** What a compact chart shows besides its candles. */
export interface SessionChartOptions {
  /** The times are told to the second. */
  seconds?: boolean;
  /**
   * Puts dates in the time labels and wins over `seconds`.
   */
  showDates?: boolean;
  /** Length of a bar in ms. */
  interval?: number;
  /** Time of a publication. */
  announcement?: number;
  reactionWindow?: ReactionWindow;
  executions?: readonly ExecutionMark[];
  frame?: Frame;
  /** Strips kept free under the time labels. */
  lanes?(columns: Columns): readonly Lane[];
  /** Takes part in the selection and the price cursor of the main canvas. */
  cursor?: { view: ChartView; key: string; scope: unknown };
  /**
   * Used for the price grid and its width; the cursor's price keeps the common format.
   */
  formatPrice?(price: number): string;
}

/** The geometry that the steps of one drawing share. */
interface Sketch extends ChartLayout, Pen {
  /** Under the time labels. */
  floor: number;
  interval: number;
  from: number;
  end: number;
  /** The x of a time. */
  at(time: number): number;
}

const second = 1000;
const halfDay = 12 * 3600 * second;
const accent = '#6dd5ff';
const executionFont = 'bold 11px system-ui';

/** A daily bar has no time of day to tell; that of a future starts the evening before its date. */
const dayOfBar = (time: number) => replaySessionDate(time + halfDay / 2);

/** The first and the last time of some marks, of which a long test has any number. */
function reachOf(marks: readonly { time: number }[]): [first: number, last: number] {
  // Without marks the result is [Infinity, -Infinity], whose difference is below any limit; the
  // choice of the clock relies on it.
  let first = Number.POSITIVE_INFINITY;
  let last = Number.NEGATIVE_INFINITY;
  // A loop, because a very long list spread into `Math.min` can exceed the number of arguments an
  // engine takes.
  for (const { time } of marks) {
    first = Math.min(first, time);
    last = Math.max(last, time);
  }
  return [first, last];
}

/** Draws a small chart that only shows. A canvas without room for it keeps its picture. */
export function drawSessionChart(
  canvas: HTMLCanvasElement,
  bars: readonly Bar[],
  tickSize: number | undefined,
  options: SessionChartOptions = {},
): ChartLayout | undefined {
  const { interval = second, executions = [], reactionWindow, cursor, formatPrice = number } = options;
  if (cursor) {
    // Done before the check for room, so the view gets the bars even when nothing is drawn.
    cursor.view.chartSelection(bars, cursor.key, cursor.scope);
    canvas.style.minHeight = '';
    canvas.removeAttribute('title');
  }
  const context = canvas.getContext('2d');
  const { clientWidth: width, clientHeight: height } = canvas;
  // Must stay ahead of `clearCanvas`, or a canvas without room would lose its picture.
  if (!context || width < 120 || height < 80) return undefined;
  const pen = createPen(context, clearCanvas(canvas, context, width, height));
  const prices = [...bars.flatMap(({ h, l }) => [h, l]), ...executions.map(({ price }) => price)];
  const scale = priceScale(prices, 0.06, tickSize);
  // The canvas is already cleared here, so a chart without a scale is left blank.
  if (!scale) return undefined;

  const { lower, span } = scale;
  // The wider of the lowest and highest grid labels sets the margin. A label of 40 pixels on a
  // width of 400 puts the right edge at 350, with 5 pixels free on each side of the text.
  const priceWidth = Math.max(
    ...[lower, lower + span].map(price => pen.measure(formatPrice(price), axisFont)),
  );
  const right = width - priceWidth - 10;
  const candleWidth = right - plotLeft;
  const columns = {
    width,
    left: plotLeft,
    right,
    candleWidth,
    spacing: candleWidth / Math.max(1, bars.length),
  };
  // Lanes get the columns only: their height decides the floor, so nothing vertical is known yet.
  const lanes = options.lanes?.(columns) ?? [];
  const floor = height - laneHeight(lanes);
  const plot: ChartPlot = {
    ...columns,
    top: 10,
    bottom: floor - 24,
    tickSize,
    lower,
    span,
    readOnly: true,
  };
  if (cursor && bars.length) cursor.view.place(canvas, plot);

  // The bars must be in time order, as only their two ends are read; fills may come in any order.
  const [first, last] = reachOf([...bars.slice(0, 1), ...bars.slice(-1), ...executions]);
  // One interval of margin on each side also keeps the scale from having no length: a single fill
  // gets two intervals.
  const from = reactionWindow?.from ?? first - interval;
  const end = reactionWindow?.end ?? last + interval;
  const perTime = candleWidth / (end - from);
  const tops = laneTops(lanes, floor);
  const layout: ChartLayout = {
    ...columns,
    bars,
    frame: options.frame,
    top: plot.top,
    bottom: plot.bottom,
    candleRight: right,
    sideTop: plot.top,
    stripHeight: laneHeight(lanes),
    laneTop: id => tops.get(id),
    x: index => plotLeft + (index + 0.5) * columns.spacing,
    y: price => plotY(plot, price),
  };
  const sketch: Sketch = {
    ...layout,
    ...pen,
    floor,
    interval,
    from,
    end,
    at: time => plotLeft + (time - from) * perTime,
  };

  const release = releaseX(sketch, options);
  if (reactionWindow && release !== undefined) {
    // Two hex digits of opacity are appended, so the accent has to stay a six-digit colour. 0d is
    // 13 of 255, about 5 %.
    context.fillStyle = `${accent}0d`;
    context.fillRect(release, 8, right - release, plot.bottom - 8);
  }
  drawPriceGrid(sketch, scale, formatPrice);
  drawBars(sketch, options);
  if (release !== undefined) drawRelease(sketch, release, options);
  // Leaves out a missing reference as well as NaN.
  if (Number.isFinite(reactionWindow?.reference)) {
    const reference = sketch.y(reactionWindow!.reference!);
    pen.line(plotLeft, reference, right, reference, '#d2dfed', [3, 4]);
  }
  drawExecutions(sketch, executions);

  const [firstFill, lastFill] = reachOf(executions);
  const spansDays = lastFill - firstFill >= halfDay;
  const precise = options.seconds || executions.length > 0;
  // Dates come first, then seconds, then minutes. Bars of exactly 24 hours without fills show only
  // their day.
  const clock = options.showDates || spansDays ? tradeDayClock : precise ? preciseClock : minuteClock;
  const format = interval === 2 * halfDay && !executions.length ? dayOfBar : clock;
  const [start, stop] = [reactionWindow?.from ?? first, reactionWindow?.end ?? last];
  pen.text(format(start), plotLeft, floor - 6, { font: axisFont });
  // A single bar would get the same label at both ends.
  if (stop !== start) pen.text(format(stop), right, floor - 6, { align: 'right', font: axisFont });
  // Last, so that its badges lie over the axis labels.
  if (cursor) drawCursor(sketch, cursor.view, format);
  return layout;
}

function drawPriceGrid(
  { left, right, y, line, text }: Sketch,
  { lower, span }: { lower: number; span: number },
  formatPrice: (price: number) => string,
): void {
  // Five lines with both ends: from 9 with a span of 3 they stand at 9, 9.75, 10.5, 11.25 and 12.
  for (let step = 0; step <= 4; step++) {
    const price = lower + (span * step) / 4;
    line(left, y(price), right, y(price), palette.grid);
    text(formatPrice(price), right + 5, y(price) + 3, { font: axisFont });
  }
}

function drawBars(sketch: Sketch, { executions, reactionWindow }: SessionChartOptions): void {
  const { context, bars, interval, candleWidth, from, end, x, y, at, candle } = sketch;
  // On a true time scale the gaps between candles show.
  const timed = reactionWindow || executions?.length;
  // The width that one interval takes on the time scale: one-minute bars in a window of 60 minutes
  // on 600 pixels get 10 each, and a body of 6.8.
  const spacing = timed ? (candleWidth * interval) / (end - from) : sketch.spacing;
  const bodyWidth = Math.min(18, spacing * 0.68);
  bars.forEach((bar, index) => {
    // A window centres each candle in its stretch of time; with fills alone it stands at its start
    // time, where a fill of that moment is drawn too.
    const center = reactionWindow ? at(bar.time + interval / 2) : timed ? at(bar.time) : x(index);
    context.globalAlpha = reactionWindow && bar.forming ? 0.55 : 1;
    candle(center, bar, y, bodyWidth);
  });
  // The opacity stays on the context, so a forming last bar would fade what is drawn next.
  context.globalAlpha = 1;
}

/** Where the publication stands: at its time in a reaction window, else in front of the bar that starts with it. */
function releaseX(
  { bars, left, spacing, from, end, at }: Sketch,
  { announcement, reactionWindow }: SessionChartOptions,
): number | undefined {
  if (announcement === undefined) return undefined;
  if (reactionWindow) return announcement >= from && announcement < end ? at(announcement) : undefined;
  // Needs a bar that starts at exactly this time. With index 3 and a spacing of 10 the line stands
  // 30 pixels from the left edge, before the candle.
  const index = bars.findIndex(({ time }) => time === announcement);
  return index < 0 ? undefined : left + index * spacing;
}

function drawRelease(
  { right, bottom, line, text, measure }: Sketch,
  release: number,
  { announcement, reactionWindow }: SessionChartOptions,
): void {
  line(release, 8, release, bottom, accent, [4, 4]);
  if (!reactionWindow) return;
  const time = (reactionWindow.precision === 'minute' ? minuteClock : preciseClock)(announcement);
  // Right of the line, or moved left as far as needed to end 4 pixels before the plot's edge.
  const start = Math.min(release + 6, right - measure(time, axisFont) - 4);
  text(time, start, 20, { color: accent, font: axisFont });
}

function drawExecutions(sketch: Sketch, executions: readonly ExecutionMark[]): void {
  const { context, left, right, bottom, y, at, line, text, measure } = sketch;
  // Exactly two fills are taken as entry and exit and joined; any other number stays unconnected.
  if (executions.length === 2) {
    const [entry, exit] = executions;
    line(at(entry.time), y(entry.price), at(exit.time), y(exit.price), palette.text, [4, 4]);
  }
  executions.forEach(({ time, price, direction, color, label }, index) => {
    const x = at(time);
    const height = y(price);
    context.fillStyle = color;
    context.beginPath();
    if (direction) {
      // The y axis grows downwards: at height 100, direction 1 has its tip at 95 and its base at
      // 104, direction -1 its tip at 105 and its base at 96.
      context.moveTo(x, height - 5 * direction);
      context.lineTo(x - 5, height + 4 * direction);
      context.lineTo(x + 5, height + 4 * direction);
    } else context.arc(x, height, 4, 0, 2 * Math.PI);
    context.fill();
    if (!label) return;
    const start = Math.min(right - measure(label, executionFont), Math.max(left, x + 7));
    // The first label goes above its mark and the others below, which keeps an entry and an exit
    // at close prices readable.
    const labelY = index === 0 ? Math.max(11, height - 7) : Math.min(bottom + 5, height + 14);
    text(label, start, labelY, { color, font: executionFont });
  });
}

function drawCursor(sketch: Sketch, view: ChartView, format: (time: number) => string): void {
  const { bars, width, left, right, top, bottom, floor, x, y, line, measure, badge } = sketch;
  const { selectedBar, cursorPrice, priceCursorEnabled } = view;
  if (!priceCursorEnabled || !selectedBar || cursorPrice === undefined) return;
  const dash = [3, 4];
  // Found by identity, so the selected bar has to be an object of this same list.
  const center = x(bars.indexOf(selectedBar));
  line(center, top, center, bottom, palette.cursor, dash);
  const height = y(cursorPrice);
  // A price outside the plot gets no line or badge, while the time is still shown.
  if (height >= top && height <= bottom) {
    line(left, height, right, height, palette.cursor, dash);
    badge(number(cursorPrice), right, height - 8, width - right, 16, axisFont);
  }
  const time = `${format(selectedBar.time)} NY`;
  const timeWidth = measure(time, axisFont) + 10;
  // Centred under the candle but kept inside the plot: with a right edge of 350, a width of 60 and
  // a centre of 340 it starts at 290, not 310.
  const start = Math.max(left, Math.min(right - timeWidth, center - timeWidth / 2));
  badge(time, start, floor - 18, timeWidth, 17, axisFont);
}
