import { chartIndex } from '../../market-time/indicators/regression';
import type { Bar } from '../../market-time/types';
import { passedPart } from '../indicators/bar-steps';
import type { Surface } from '../types';

/**
 * A straight line between two prices; its ends are places among the displayed candles, also between two of them. The
 * fifth entry marks what leads on beyond the known candles.
 */
export type Segment = readonly [x1: number, price1: number, x2: number, price2: number, projected?: boolean];

/** Keeps what follows inside the price plot, until the layer's drawing ends. */
export function clipToPlot({ context, left, right, top, bottom }: Surface): void {
  context.beginPath();
  context.rect(left, top, right - left, bottom - top);
  context.clip();
}

/** How far the corner of a line may reach beyond its points. */
const cornerReach = 12;

/** Whether a line that stays between two prices would leave no pixel. */
export function missesBand({ y, isOutside }: Surface, low: number, high: number): boolean {
  return isOutside(y(high) - cornerReach, y(low) + cornerReach);
}

/**
 * Draws segments in one stroke: those that continue each other keep the rhythm of their dashes. Those that leave no pixel
 * are passed over, or a chart that is taller than its window would be drawn whole.
 */
export function drawSegments(
  surface: Surface,
  segments: Iterable<Segment>,
  color: string,
  dash: readonly number[] = [],
  width = 1.5,
): void {
  const { context, x, y } = surface;
  const all = [...segments];
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const segment of all) {
    low = Math.min(low, segment[1], segment[3]);
    high = Math.max(high, segment[1], segment[3]);
  }
  if (!all.length || missesBand(surface, low, high)) return;

  let endX: number | undefined;
  let endPrice: number | undefined;
  context.beginPath();
  for (const [x1, price1, x2, price2] of all) {
    if (missesBand(surface, Math.min(price1, price2), Math.max(price1, price2))) continue;
    if (x1 !== endX || price1 !== endPrice) context.moveTo(x(x1), y(price1));
    context.lineTo(x(x2), y(price2));
    endX = x2;
    endPrice = price2;
  }
  context.strokeStyle = color;
  context.lineWidth = width;
  context.setLineDash(dash as number[]);
  context.stroke();
  if (dash.length) context.setLineDash([]);
}

/** Draws a line that is dashed where it leads on beyond the known candles. */
export function drawProjected(
  surface: Surface,
  segments: readonly Segment[],
  color: string,
  dash: readonly number[],
  width?: number,
): void {
  const known = segments.filter(([, , , , projected]) => !projected);
  const projected = segments.filter(([, , , , projected]) => projected);
  drawSegments(surface, known, color, [], width);
  drawSegments(surface, projected, color, dash, width);
}

/** A price at a time. */
interface TimedPrice {
  time: number;
  price: number;
}

/** The part of a line between two times that lies over the displayed candles. */
export function timeSegment(bars: readonly Bar[], from: TimedPrice, to: TimedPrice): Segment | undefined {
  const start = Math.max(from.time, bars[0].time);
  const end = Math.min(to.time, bars[bars.length - 1].time);
  if (!(start < end)) return undefined;
  const priceAt = (time: number) =>
    from.price + (to.price - from.price) * passedPart(from.time, to.time, time);
  return [chartIndex(bars, start), priceAt(start), chartIndex(bars, end), priceAt(end)];
}
