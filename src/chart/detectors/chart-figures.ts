import type { Bar } from '../../market-time/types';

/** A price at the place of a candle. */
export interface FigurePoint {
  index: number;
  price: number;
}

/** The price of a bound at the place of any candle. */
export type FigureBound = (index: number) => number;

/** The candles in which figures are looked for. */
export interface FigureWindow {
  candles: readonly Bar[];
  /** Typical range of a candle: the limits of every figure grow with it. */
  range: number;
  /** Swings of both sides in time order. */
  highs: readonly FigurePoint[];
  lows: readonly FigurePoint[];
}

/** A figure whose shape is complete; what the price has made of it since is not yet known. */
export interface FigureShape {
  name: string;
  /** Places of its first and last defining candle. */
  first: number;
  last: number;
  upper: FigureBound;
  lower: FigureBound;
  /** The side on which it has to break; absent when it may break either way. */
  direction?: 1 | -1;
  pivots?: FigurePoint[];
  cup?: { depth: number; handleDepth: number; rightRim: number };
}

/** Candles since its last swing or rim after which a figure is stale. */
export const maxBarsSincePivot = 24;

const flat =
  (price: number): FigureBound =>
  () =>
    price;

const line = (from: FigurePoint, to: FigurePoint): FigureBound => {
  const slope = (to.price - from.price) / (to.index - from.index);
  return index => from.price + slope * (index - from.index);
};

/** The bounds of a figure that turns the market to `side`: what it turned at, and the neck that it has to break. */
const turnBounds = (side: 1 | -1, extreme: FigureBound, neck: FigureBound) =>
  side > 0 ? { upper: neck, lower: extreme } : { upper: extreme, lower: neck };

/** The farthest price towards `side` between two swings, the earlier of equal ones. */
function neckBetween(candles: readonly Bar[], from: number, to: number, side: 1 | -1): FigurePoint {
  const field = side > 0 ? 'h' : 'l';
  let index = from + 1;
  for (let other = index + 1; other < to; other++)
    if (side * (candles[other][field] - candles[index][field]) > 0) index = other;
  return { index, price: candles[index][field] };
}

/** A double top (`side` -1) or double bottom on the last two swings. */
export function doubleTurn(window: FigureWindow, side: 1 | -1): FigureShape | undefined {
  const { candles, range } = window;
  const [first, second] = (side < 0 ? window.highs : window.lows).slice(-2);
  if (!second || second.index - first.index < 4) return undefined;
  const neck = neckBetween(candles, first.index, second.index, side);
  const depth = Math.min(side * (neck.price - first.price), side * (neck.price - second.price));
  const allowed = Math.min(0.28 * depth, Math.max(0.35 * range, 0.12 * depth));
  if (!(depth >= 1.4 * range && Math.abs(first.price - second.price) <= allowed)) return undefined;
  const extreme = side * Math.min(side * first.price, side * second.price);
  return {
    name: side < 0 ? 'Double sommet' : 'Double creux',
    first: first.index,
    last: second.index,
    ...turnBounds(side, flat(extreme), flat(neck.price)),
    direction: side,
    pivots: [first, neck, second],
  };
}

/** A head and shoulders top (`side` -1) or its inverse on the last three swings. */
export function headAndShoulders(window: FigureWindow, side: 1 | -1): FigureShape | undefined {
  const { candles, range } = window;
  const [left, head, right] = (side < 0 ? window.highs : window.lows).slice(-3);
  if (!right) return undefined;
  const widths = [head.index - left.index, right.index - head.index];
  const narrow = Math.min(...widths);
  if (narrow < 3 || Math.max(...widths) > 2.5 * narrow) return undefined;

  const leftNeck = neckBetween(candles, left.index, head.index, side);
  const rightNeck = neckBetween(candles, head.index, right.index, side);
  const neckline = line(leftNeck, rightNeck);
  const depthOf = ({ index, price }: FigurePoint) => side * (neckline(index) - price);
  const shoulders = [depthOf(left), depthOf(right)];
  const shallow = Math.min(...shoulders);
  const headDepth = depthOf(head);
  const shoulderDepth = (shoulders[0] + shoulders[1]) / 2;
  const lead = Math.min(side * (left.price - head.price), side * (right.price - head.price));
  if (!(shallow >= range && Math.max(...shoulders) <= 1.5 * shallow && lead >= 0.4 * range)) return undefined;
  if (!(headDepth >= 1.3 * shoulderDepth && headDepth <= 2.8 * shoulderDepth)) return undefined;
  return {
    name: side < 0 ? 'Épaule-tête-épaule' : 'Épaule-tête-épaule inversée',
    first: left.index,
    last: right.index,
    ...turnBounds(side, flat(head.price), neckline),
    direction: side,
    pivots: [left, leftNeck, head, rightNeck, right],
  };
}

/** Names of the figures whose bounds converge, by the direction of the upper and the lower one. */
const convergingNames: Partial<Record<string, string>> = {
  '0 1': 'Triangle ascendant',
  '-1 0': 'Triangle descendant',
  '-1 1': 'Triangle symétrique',
  '1 1': 'Biseau ascendant',
  '-1 -1': 'Biseau descendant',
};

/** A triangle, rectangle, wedge or channel between the lines through the last two swings of each side. */
export function boundedFigure({ candles, range, highs, lows }: FigureWindow): FigureShape | undefined {
  const [high1, high2] = highs.slice(-2);
  const [low1, low2] = lows.slice(-2);
  if (!high2 || !low2 || high2.index <= low1.index || low2.index <= high1.index) return undefined;
  const first = Math.min(high1.index, low1.index);
  const last = Math.max(high2.index, low2.index);
  const upper = line(high1, high2);
  const lower = line(low1, low2);
  const startWidth = upper(first) - lower(first);
  const endWidth = upper(last) - lower(last);
  if (startWidth < range || endWidth < range) return undefined;
  const slack = 0.35 * range;
  for (let index = first; index <= last; index++) {
    const { c } = candles[index];
    if (!(c >= lower(index) - slack && c <= upper(index) + slack)) return undefined;
  }

  const level = Math.max(slack, 0.12 * startWidth);
  const sideOf = (bound: FigureBound) => {
    const change = bound(last) - bound(first);
    return Math.abs(change) <= level ? 0 : Math.sign(change);
  };
  const above = sideOf(upper);
  const below = sideOf(lower);
  let name: string | undefined;
  if (!above && !below) name = 'Rectangle';
  else if (endWidth <= 0.8 * startWidth) name = convergingNames[`${above} ${below}`];
  else if (above === below && endWidth <= 1.2 * startWidth)
    name = above > 0 ? 'Canal ascendant' : 'Canal descendant';
  return name ? { name, first, last, upper, lower } : undefined;
}
