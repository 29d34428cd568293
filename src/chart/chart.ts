import { sessionBands } from '../market-time/levels/session-levels';
import type { Bar, ChartLevel } from '../market-time/types';
import { missing, number, whole } from '../shell/formats';
import { guard } from '../shell/guard';
import { paintAttribute } from '../shell/paint';
import { clamp } from '../shell/values/clamp';
import { type CanvasSize, watchCanvasSize } from './canvas-size';
import { type ChartView, plotY } from './chart-view';
import { createPriceFollower } from './follow-price';
import type { Lane, RowNeeds } from './geometry';
import {
  chartColumns,
  chartRows,
  heightInSight,
  highestLabel,
  labelGap,
  priceScale,
  requiredHeight,
  sideTop,
  stripHeight,
} from './geometry';
import { chartLayers, type Planning } from './layers';
import { basePaint } from './layers/base';
import { fitLabels, priceLabel, widestLabel } from './layers/level-lines';
import { placeLevelLabels, readableLabels } from './level-labels';
import { axisFont, palette } from './palette';
import {
  type Band,
  clearCanvas,
  createPen,
  type Drawing,
  type Pen,
  type PriceLabel,
  pixelStep,
  wholePixels,
} from './surface';
import type { ChartHit, ChartInput, ChartLayer, ChartLayout, ChartPlot, Columns, LevelMark } from './types';
import { ranks } from './types';

/** The main chart: it draws what its layers ask for. */
export interface Chart {
  /** Adds a layer for good. */
  layer(layer: ChartLayer): void;
  /** Draws everything anew; nothing when the canvas is too small or there is no bar. */
  draw(input: ChartInput): ChartLayout | undefined;
  /** Something else stands in the chart's place: every layer hides what it laid over the canvas. */
  clear(): void;
}

/** Where candles and labels will stand, known before they are painted. */
type Placement = Pick<Drawing, 'input' | 'labels' | 'bars' | 'y'>;

/** The main chart on a canvas. */
export function createChart({ canvas, view }: { canvas: HTMLCanvasElement; view: ChartView }): Chart {
  const layers = chartLayers();
  const size = watchCanvasSize(canvas);
  const follow = createPriceFollower();
  let lastInput: ChartInput | undefined;
  /** The size at which the canvas says that it waits for data. */
  let waiting: string | undefined;

  /** While the page opens, an empty chart is asked for again and again: each drawing would hold up the first candle. */
  function isWaiting({ bars }: ChartInput): boolean {
    return !bars.length && waiting === sizeText(size.read());
  }

  function keepPriceInSight({ input, labels, bars, y }: Placement): void {
    const candleY = y(bars.at(-1)!.c);
    // Looking back, the candles matter and today's price doesn't.
    const last = input.endTime === undefined ? labels.find(({ kind }) => kind === 'last-price') : undefined;
    const top = follow(size.read(), last?.labelY ?? candleY, candleY);
    if (top === undefined) return;
    canvas.parentElement?.scrollTo({ top });
    size.measure();
  }

  return {
    layer: layers.add,

    draw(input) {
      lastInput = input;
      view.chartSelection(input.bars, input.unitKey, input.market ?? input.source);
      if (isWaiting(input)) {
        layers.follow(undefined, input);
        return undefined;
      }
      const planning = layers.plan(input);
      const layout = guard('chart', () => drawChart(canvas, size, view, input, planning, keepPriceInSight));
      waiting = input.bars.length ? undefined : sizeText(size.read());
      layers.follow(layout, input);
      return layout;
    },

    clear() {
      if (lastInput) layers.follow(undefined, lastInput);
      lastInput = undefined;
      waiting = undefined;
    },
  };
}

const sizeText = ({ width, height }: CanvasSize) => `${width} × ${height}`;

/** Marks with a price, by rank: the earlier of two at one price gets the higher label. */
function levelMarks({ ask }: Planning): LevelMark[] {
  return ask(({ marks }) => marks?.filter(({ level }) => Number.isFinite(level.price)))
    .flat()
    .sort((first, second) => first.rank - second.rank);
}

/** The sessions under the candles. Stocks trade in one only, and a daily candle holds them all. */
function shownBands({ unit, equity, bars, source, now }: ChartInput) {
  return unit && unit.key !== '1d' && !equity ? sessionBands(bars, unit, source.current, now) : [];
}

/** Below this width every pixel of the label column is missed by the candles. */
const narrowChart = 480;
/** Over candles this wide the news banner leaves the cards beside them their whole height. */
const leastBanner = 340;

type SizeReader = ReturnType<typeof watchCanvasSize>;

/** The chart alone on the screen is as high as the room that it has there. */
function heightLimit(canvas: HTMLCanvasElement, size: SizeReader): number | undefined {
  const surface = canvas.closest('#chart-only-surface');
  const fills = surface?.matches(':fullscreen, [data-expanded]');
  return fills ? size.read().boxHeight : undefined;
}

/** Drawn beyond each edge of the box, so that scrolling shows no gap before the next frame. */
const overscan = 160;

/**
 * With hundreds of price labels a chart is many times as high as its box. The canvas keeps that height, but only the
 * band in sight has pixels.
 */
function bandInSight({ height, boxHeight = height, boxTop = 0 }: CanvasSize): Band {
  const rows = Math.min(height, wholePixels(boxHeight + 2 * overscan));
  const top = clamp(wholePixels(boxTop - overscan), 0, height - rows);
  return { top, bottom: top + rows };
}

/** Empties the canvas and puts its pixels where the band is. */
function openBand(canvas: HTMLCanvasElement, context: CanvasRenderingContext2D, size: CanvasSize): Pen {
  const band = bandInSight(size);
  const ratio = clearCanvas(canvas, context, size.width, band.bottom - band.top);
  context.translate(0, -band.top);
  const position = band.bottom - band.top < size.height ? `0px ${band.top}px` : '';
  if (canvas.style.objectPosition !== position) {
    canvas.style.objectFit = position && 'contain';
    canvas.style.objectPosition = position;
  }
  return createPen(context, ratio, band);
}

/** The price labels decide where the candles end, the layers where they begin. */
function planColumns(
  width: number,
  labels: readonly PriceLabel[],
  { bars, volume }: ChartInput,
  { facts, ask }: Planning,
  pen: Pen,
): Columns {
  const volumeTexts = volume ? ['Dernier vol.', volumeText(bars.at(-1))] : [];
  const widest = Math.max(
    widestLabel(labels, pen),
    ...volumeTexts.map(text => pen.measure(text, axisFont) + 12),
  );
  const columns = (left?: number) => chartColumns(width, widest, bars.length, facts.projection, left);
  const free = columns();
  const left = Math.max(free.left, ...ask(plan => plan.left?.(free)));
  return left > free.left ? columns(left) : free;
}

/** Where something lies over the end of the box, the prices end above it. What stands beside the candles may go on. */
function knownHeight(needs: RowNeeds, { boxHeight, covered }: CanvasSize): number | undefined {
  return boxHeight && covered ? heightInSight(needs, boxHeight, covered) : undefined;
}

/** Makes the canvas as high as its content needs, and only then reads its height. */
function fitHeight(
  canvas: HTMLCanvasElement,
  size: SizeReader,
  labels: number,
  needs: RowNeeds,
  columns: Columns,
  { ask }: Planning,
): number {
  const priceHeight = Math.max(0, ...ask(plan => plan.priceHeight?.(columns)));
  const sideHeight = Math.max(0, ...ask(plan => plan.sideHeight?.(columns)));
  const limit = heightLimit(canvas, size);
  const known = knownHeight(needs, size.read());
  // As high as its box it is by itself, also while that changes.
  const isUsual = known !== undefined && known === size.read().boxHeight;
  const chart = isUsual ? 0 : known;
  const wanted = wholePixels(requiredHeight(needs, labels, priceHeight, sideHeight, limit, chart));
  const required = wanted > (limit ?? wanted) ? wanted - pixelStep : wanted;
  const before = Number.parseFloat(canvas.style.minHeight);
  // Labels come and go with the price: a little room left over is better than a canvas that changes all the time.
  if (limit === undefined && required <= before && required > before * 0.9) return size.read().height;
  const minHeight = required ? `${required}px` : '';
  if (canvas.style.minHeight === minHeight) return size.read().height;
  canvas.style.minHeight = minHeight;
  return size.measure().height;
}

function drawChart(
  canvas: HTMLCanvasElement,
  size: SizeReader,
  view: ChartView,
  input: ChartInput,
  planning: Planning,
  placed: (placement: Placement) => void,
): ChartLayout | undefined {
  const context = canvas.getContext('2d');
  // Whatever keeps this drawing from being finished: the prices of an earlier one must not stay in its place.
  context?.reset();
  const { width } = size.read();
  // A hidden canvas has no width: whatever is measured there would be wrong when it comes back.
  if (!context || !width) return undefined;
  const { bars, volume, tickSize, readOnly, unit } = input;
  const { facts, ask } = planning;
  const marks = levelMarks(planning);
  const fullLabels = marks.map(mark => priceLabel(mark, width < narrowChart));
  const bands = shownBands(input);
  const ruler = createPen(context, 1);
  const columns = planColumns(width, fullLabels, input, planning, ruler);
  const needs: RowNeeds = {
    top: Math.max(0, ...ask(({ top }) => top)),
    topSparesSide: columns.right - columns.left >= leastBanner,
    volume,
    sessionRows: bands.length && Math.max(...bands.map(({ lane }) => lane)) + 1,
    lanes: ask<Lane[]>(plan => plan.lanes?.(columns)).flat(),
    pivotPadding: ask(({ pivotPadding }) => pivotPadding).includes(true),
  };
  // The cursor's place is kept free also while its price lies outside the plot.
  const labelCount = marks.length + (view.priceCursorEnabled ? 1 : 0);
  const height = fitHeight(canvas, size, labelCount, needs, columns, planning);
  if (width < 140 || height < 175) return undefined;

  const openPen = () => openBand(canvas, context, { ...size.read(), width, height });
  describe(canvas, input, planning);
  const { left, right, candleWidth, spacing } = columns;
  const [scale = priceScale(scalePrices(input, marks, planning), 0.07, tickSize)] = ask(plan => plan.scale);
  if (!bars.length || !scale) {
    openPen().text('En attente de données', (left + right) / 2, height / 2, { align: 'center' });
    return undefined;
  }

  const chartHeight = Math.min(height, knownHeight(needs, size.read()) ?? height);
  const rows = chartRows(chartHeight, needs);
  const { top, bottom, volumeBottom, laneTops } = rows;
  const { lower, span } = scale;
  const plot: ChartPlot = { width, left, right, top, bottom, candleWidth, tickSize, lower, span, readOnly };
  const layout: ChartLayout = {
    ...columns,
    bars,
    frame: unit,
    top,
    bottom,
    candleRight: left + candleWidth,
    sideTop: sideTop(needs),
    stripHeight: stripHeight(needs),
    laneTop: id => laneTops.get(id),
    x: index => left + (index + 0.5) * spacing,
    y: price => plotY(plot, price),
  };
  view.place(canvas, plot, (x, y) => nearestHit(planning, x, y));

  const labels = fitLabels([...fullLabels, ...cursorLabel(view, plot)], width - right, ruler);
  // Without a volume pane the clock of the time axis begins right under the plot.
  const lowest = Math.min(bottom, volumeBottom - 5);
  const readable = readableLabels(labels, lowest + labelGap - highestLabel(needs), bars.at(-1)!.c);
  const placedLabels = placeLevelLabels(readable, layout.y, top, lowest);
  // The box may scroll now: only then is it known which band needs pixels.
  placed({ input, labels: placedLabels, bars, y: layout.y });
  const drawing: Drawing = {
    ...layout,
    ...openPen(),
    height: chartHeight,
    volumeBottom,
    bodyWidth: Math.min(14, spacing * 0.68),
    taken: [],
    bands,
    input,
    facts,
    view,
    rows,
    lastVolume: volumeText(bars.at(-1)),
    marks,
    labels: placedLabels,
  };
  paintAll(drawing, planning);
  return layout;
}

function volumeText(bar: Bar | undefined): string {
  return bar?.v !== undefined && bar.v >= 0 ? whole(bar.v) : missing;
}

function* scalePrices(
  { bars }: ChartInput,
  marks: readonly LevelMark[],
  { ask }: Planning,
): Generator<number> {
  for (const { h, l } of bars) {
    yield h;
    yield l;
  }
  // A loss limit may lie a thousand points away: its label then waits at the edge.
  for (const { level } of marks)
    if (level.kind !== 'risk-limit')
      yield Number.isFinite(level.scalePrice) ? level.scalePrice! : level.price;
  // Read inside the guard: a list may be worked out as it is read.
  for (const prices of ask(plan => plan.prices && [...plan.prices])) yield* prices;
}

function cursorLabel(
  { priceCursorEnabled, cursorPrice }: ChartView,
  { lower, span }: ChartPlot,
): PriceLabel[] {
  if (!priceCursorEnabled || cursorPrice === undefined || cursorPrice < lower || cursorPrice > lower + span)
    return [];
  const level: ChartLevel = { label: '', price: cursorPrice, color: palette.cursor, kind: 'cursor' };
  return [priceLabel({ rank: ranks.cursor, line: 'none', level })];
}

function nearestHit({ ask }: Planning, x: number, y: number): ChartHit | undefined {
  return ask(plan => plan.hit?.(x, y)).reduce<ChartHit | undefined>(
    (nearest, hit) => (nearest && nearest.distance <= hit.distance ? nearest : hit),
    undefined,
  );
}

/** Paints from back to front. What fails is missing and leaves no clip, colour or dash to the others. */
function paintAll(drawing: Drawing, { plans }: Planning): void {
  const steps = basePaint.map(([slot, draw]) => ({ slot, name: 'chart', draw: () => draw(drawing) }));
  for (const [{ id }, { paint = [] }] of plans)
    for (const [slot, draw] of paint)
      steps.push({ slot, name: `chart layer ${id}`, draw: () => draw(drawing) });
  steps.sort((first, second) => first.slot - second.slot);
  const { context } = drawing;
  for (const { name, draw } of steps) {
    context.save();
    guard(name, draw);
    context.restore();
  }
}

/** Says what the canvas shows to those who don't see it. */
function describe(canvas: HTMLCanvasElement, input: ChartInput, { ask }: Planning): void {
  const { bars, unit, unitKey, last, volume } = input;
  const titles = ask(({ title }) => title);
  const sentences = [
    `Chandeliers ${unit?.label ?? unitKey} avec High of Day, Low of Day et Fibonacci journaliers.`,
    `Dernier prix ${number(last?.price)}.`,
    volume ? `Dernier volume ${volumeText(bars.at(-1))}.` : '',
    ...ask(({ label }) => label),
    ...titles,
  ];
  const text = bars.length ? sentences.filter(Boolean).join(' ') : 'Graphique en attente de données';
  paintAttribute(canvas, 'aria-label', text);
  const title = titles.join(' ');
  if (canvas.title !== title) canvas.title = title;
}
