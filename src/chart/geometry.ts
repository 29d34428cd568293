import type { Columns, PriceScale } from './types';

/** Left edge of the candles when nothing stands beside them. */
export const plotLeft = 4;
/** Distance between the middles of two labels of the price column. */
export const labelGap = 14;

const volumePane = 70;
const timeAxis = 21;
/** The row under everything that holds the time of the price cursor. */
const badgeRow = 22;
/** Room above and below the plot for labels on the highest and the lowest candle. */
export const pivotRoom = 22;
const leastTop = 13;
/** What the candles keep under a banner, with their row at the end: in a low box the strips below them scroll. */
const leastPrice = 142;
const leastColumn = 68;
/** On a phone a long label must not push the candles away. */
const widestColumn = 0.4;

/** Width of the candles between the plot's edges: a gap stays free on the right, a wide one for a projection. */
export function candleAreaWidth(plotWidth: number, projection = false): number {
  const gap = projection
    ? Math.min(210, Math.round(plotWidth * 0.25))
    : Math.min(42, Math.round(plotWidth * 0.15));
  return plotWidth - gap;
}

/** The columns of a canvas whose widest price label has a given width. */
export function chartColumns(
  width: number,
  widestLabel: number,
  bars: number,
  projection: boolean | undefined,
  left = plotLeft,
): Columns {
  const column = Math.max(leastColumn, Math.min(widestLabel, width * widestColumn));
  const right = width - Math.ceil(column);
  const candleWidth = candleAreaWidth(right - left, projection);
  return { width, left, right, candleWidth, spacing: candleWidth / Math.max(1, bars) };
}

/** A strip under the time axis. */
export interface Lane {
  id: string;
  order: number;
  height: number;
}

/** What stands above and below the price plot. */
export interface RowNeeds {
  /** Kept free above the plot. */
  top?: number;
  /** What is kept free spans the candles only, and not what stands beside them. */
  topSparesSide?: boolean;
  volume?: boolean;
  /** Rows of the session strip. */
  sessionRows: number;
  lanes: readonly Lane[];
  /** Room at the extremes for labels on the candles. */
  pivotPadding?: boolean;
}

/** Where the rows of a drawing lie, from top to bottom. */
export interface Rows {
  top: number;
  bottom: number;
  volumeTop: number;
  /** Also the top of the time axis. */
  volumeBottom: number;
  sessionTop: number;
  laneTops: ReadonlyMap<string, number>;
}

/** The height above the plot, where so much is kept free. */
const topReserve = (top: number | undefined): number => Math.max(leastTop, top || 0);
/** The top of what stands beside the candles. */
export const sideTop = ({ top, topSparesSide }: RowNeeds): number => topReserve(topSparesSide ? 0 : top);
/** The middle of the highest price label: clear of what spans the price column, too. */
export const highestLabel = ({ top = 0, topSparesSide }: RowNeeds): number =>
  Math.max(labelGap / 2, topSparesSide ? 0 : top);
const sessionStrip = (rows: number) => (rows ? 2 + rows * 17 : 0);
/** Height of all strips together. */
export const laneHeight = (lanes: readonly Lane[]) => lanes.reduce((sum, { height }) => sum + height, 0);

/** Height of all strips under the time axis, those of the sessions too. */
export const stripHeight = ({ sessionRows, lanes }: RowNeeds): number =>
  sessionStrip(sessionRows) + laneHeight(lanes);

/** Height of all that stands under the price plot, down to the cursor's time. */
const heightBelow = (needs: RowNeeds): number =>
  (needs.volume ? volumePane : 0) + stripHeight(needs) + timeAxis;

/**
 * The height of a chart whose price plot takes what is in sight of its box, above so many covered pixels: a stop under
 * them could be neither read nor moved.
 */
export const heightInSight = (needs: RowNeeds, boxHeight: number, covered: number): number =>
  Math.max(boxHeight, boxHeight - covered + heightBelow(needs) + badgeRow);

/**
 * Least height of the canvas, 0 when its usual height does. `priceHeight` and `sideHeight` are the layers' wishes for
 * the price plot and for what stands beside it. The chart alone is as high as `inSight` says,
 * where that is known.
 */
export function requiredHeight(
  needs: RowNeeds,
  labels: number,
  priceHeight = 0,
  sideHeight = 0,
  limit = Number.POSITIVE_INFINITY,
  inSight?: number,
): number {
  const { top, volume } = needs;
  const column = volume || labels > 15 ? Math.max(245, 39 + (labels - 1) * labelGap) : 0;
  const price = Math.max(column, priceHeight, top ? leastPrice : 0);
  const chart = inSight ?? (price && topReserve(top) + price + heightBelow(needs));
  // What follows the canvas lies over its last row.
  const side = sideHeight && sideTop(needs) + sideHeight + badgeRow;
  return Math.min(Math.ceil(Math.max(chart, side)), limit);
}

/** The top of each strip, by its id, when the first one starts at a given height. */
export function laneTops(lanes: readonly Lane[], start: number): ReadonlyMap<string, number> {
  const tops = new Map<string, number>();
  let top = start;
  for (const { id, height } of lanes.toSorted((first, second) => first.order - second.order)) {
    tops.set(id, top);
    top += height;
  }
  return tops;
}

/** The rows of a canvas of a given height. */
export function chartRows(height: number, needs: RowNeeds): Rows {
  const { volume, sessionRows, lanes, pivotPadding } = needs;
  const strip = sessionStrip(sessionRows);
  const padding = pivotPadding ? pivotRoom : 0;
  const volumeBottom = height - badgeRow - strip - laneHeight(lanes) - timeAxis;
  const bottom = volumeBottom - (volume ? volumePane : 0) - padding;
  const top = Math.min(topReserve(needs.top) + padding, Math.max(leastTop, bottom - 80));
  return {
    top,
    bottom,
    // Always as high, whether or not there is room for labels above it.
    volumeTop: volumeBottom - volumePane + 12,
    volumeBottom,
    sessionTop: volumeBottom + timeAxis + 3,
    laneTops: laneTops(lanes, volumeBottom + timeAxis + strip),
  };
}

/** The price at the plot's bottom and the span up to its top, with some air; absent without a finite price. */
export function priceScale(
  prices: Iterable<number>,
  air: number,
  tickSize: number | undefined,
): PriceScale | undefined {
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const price of prices) {
    if (!Number.isFinite(price)) continue;
    if (price < low) low = price;
    if (price > high) high = price;
  }
  if (low > high) return undefined;
  const margin = Math.max((high - low) * air, tickSize || 0.25);
  return { lower: low - margin, span: high - low + 2 * margin };
}

/** A height worked out from prices is off by less: a line halfway between two pixels must not jump with each price. */
const noise = 1e-6;

/** The middle of a line whose edges fall on the screen's own pixels, so that it is drawn sharp. */
export function crisp(position: number, thickness: number, ratio: number): number {
  const half = Math.max(1, Math.round(thickness * ratio)) / 2;
  return (Math.round(position * ratio - half + noise) + half) / ratio;
}

/** A text of the time axis and the place that it aims at. */
export interface TimeLabel {
  text: string;
  x: number;
}

/** The labels that find room on the time axis, the earlier ones first, with their left edges. */
export function placeTimeLabels(
  candidates: Iterable<TimeLabel>,
  left: number,
  right: number,
  measure: (text: string) => number,
): TimeLabel[] {
  const placed: (TimeLabel & { end: number })[] = [];
  for (const { text, x } of candidates) {
    const width = measure(text);
    if (right - left < width) continue;
    const start = Math.min(right - width, Math.max(left, x - width / 2));
    const end = start + width;
    if (placed.some(label => start < label.end + 7 && end > label.x - 7)) continue;
    placed.push({ text, x: start, end });
  }
  return placed.map(({ text, x }) => ({ text, x }));
}
