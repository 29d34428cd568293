import { calendarDay, globexSession, hour, weekOf } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { type FigurePoint, type FigureShape, type FigureWindow, maxBarsSincePivot } from './chart-figures';

/** A rounded hollow between two rims. */
interface Cup {
  left: FigurePoint;
  right: FigurePoint;
  bottom: FigurePoint;
  resistance: number;
  depth: number;
}

/** Candles between the rims, and before the left one. */
const leastWidth = 18;
const mostWidth = 60;
const leadIn = 5;

/** The newest cup with a handle, the newest right rim first. */
export function cupAndHandle(window: FigureWindow): FigureShape | undefined {
  const { candles, highs, lows } = window;
  const newest = candles.length - 1;
  const rims = highs.toReversed();
  for (const right of rims) {
    if (newest - right.index > maxBarsSincePivot) break;
    let lowest = right.index;
    let read = lowest;
    for (const left of rims) {
      const width = right.index - left.index;
      if (width < leastWidth) continue;
      if (width > mostWidth || left.index < leadIn) break;
      // Each left rim lies before the one that was tried last: only the candles between them are new.
      while (read > left.index) if (candles[--read].l <= candles[lowest].l) lowest = read;
      const cup = cupBetween(window, left, right, lowest);
      const handle = cup && lows.findLast(low => isHandle(window, cup, low));
      if (handle && isReliable(candles.slice(left.index - leadIn))) return figure(candles, cup, handle);
    }
  }
  return undefined;
}

/** The cup between two rims: deep enough, after an advance, and round. */
function cupBetween(
  { candles, range }: FigureWindow,
  left: FigurePoint,
  right: FigurePoint,
  lowest: number,
): Cup | undefined {
  const bottom = { index: lowest, price: candles[lowest].l };
  const resistance = Math.max(left.price, right.price);
  const depth = resistance - bottom.price;
  const width = right.index - left.index;
  if (!(depth >= 3 * range && depth < 0.4 * resistance)) return undefined;
  if (Math.min(lowest - left.index, right.index - lowest) < 0.25 * width) return undefined;
  if (Math.abs(left.price - right.price) > Math.max(0.8 * range, 0.15 * depth)) return undefined;
  if (left.price - candles[Math.max(0, left.index - 8)].c < 0.4 * depth) return undefined;
  const cup = { left, right, bottom, resistance, depth };
  return isRound(candles, cup) ? cup : undefined;
}

const middleOf = ({ h, l }: Bar) => (h + l) / 2;

/** Whether the candles follow a bowl and rest on its ground: a sharp rebound does neither. */
function isRound(candles: readonly Bar[], { left, right, bottom, depth }: Cup): boolean {
  const count = right.index - left.index + 1;
  let squares = 0;
  let low = 0;
  for (let index = left.index; index <= right.index; index++) {
    const height = (middleOf(candles[index]) - bottom.price) / depth;
    const leg = index <= bottom.index ? bottom.index - left.index : right.index - bottom.index;
    squares += (height - ((index - bottom.index) / leg) ** 2) ** 2;
    if (height <= 0.3) low++;
  }
  return Math.sqrt(squares / count) <= 0.14 && low >= Math.max(4, Math.ceil(0.3 * count));
}

/** Whether a swing low is a short, shallow rest after the right rim, in the upper half of the cup. */
function isHandle(
  { candles, range }: FigureWindow,
  { left, right, bottom, resistance, depth }: Cup,
  low: FigurePoint,
): boolean {
  const width = low.index - right.index;
  const handleDepth = resistance - low.price;
  return (
    width >= 2 &&
    width <= Math.min(15, 0.5 * (right.index - left.index)) &&
    handleDepth >= Math.max(0.5 * range, 0.08 * depth) &&
    handleDepth <= 0.35 * depth &&
    low.price > bottom.price + 0.5 * depth &&
    candles
      .slice(right.index + 1, low.index + 1)
      .every(({ l, c }) => l >= low.price && c <= resistance + 0.05 * range)
  );
}

function figure(candles: readonly Bar[], cup: Cup, handle: FigurePoint): FigureShape {
  const { left, right, bottom, resistance, depth } = cup;
  const width = right.index - left.index;
  const points = new Map<number, FigurePoint>();
  for (const { index, price } of [left, bottom, right]) points.set(index, { index, price });
  for (let eighth = 0; eighth <= 8; eighth++) {
    const index = left.index + Math.round((width * eighth) / 8);
    if (!points.has(index)) points.set(index, { index, price: middleOf(candles[index]) });
  }
  return {
    name: 'Cup and Handle · tasse avec anse',
    first: left.index,
    last: handle.index,
    upper: () => resistance,
    lower: () => handle.price,
    direction: 1,
    pivots: [...[...points.values()].sort((a, b) => a.index - b.index), handle],
    cup: { depth, handleDepth: resistance - handle.price, rightRim: right.index },
  };
}

/** Whether candles are sound, of one contract and without a gap: a missing stretch could pass for a round bottom. */
function isReliable(candles: readonly Bar[]): boolean {
  const contracts = new Set(candles.map(({ contractCode }) => contractCode).filter(Boolean));
  const areSound = candles.every(
    ({ time, o, h, l, c }) =>
      [time, o, h, l, c].every(Number.isFinite) && h >= Math.max(o, c) && l <= Math.min(o, c),
  );
  return areSound && contracts.size <= 1 && isRegular(candles.map(({ time }) => time));
}

/** Whether starts follow one another as those of daily, weekly, monthly or intraday candles do. */
function isRegular(times: readonly number[]): boolean {
  const gaps = times
    .slice(1)
    .map((time, index) => time - times[index])
    .sort((a, b) => a - b);
  const median = gaps[Math.floor(gaps.length / 2)];
  if (!(gaps[0] > 0)) return false;
  const within = (from: number, to: number) => median >= from * hour && median <= to * hour;
  if (within(20, 28)) return areConsecutive(times, weekdayNumber);
  if (within(5 * 24, 8 * 24)) return areConsecutive(times, weekNumber);
  if (within(25 * 24, 35 * 24)) return areConsecutive(times, monthNumber);
  return gaps[gaps.length - 1] <= 1.75 * median;
}

function areConsecutive(times: readonly number[], numberOf: (tradingDate: number) => number): boolean {
  const numbers = times.map(time => numberOf(globexSession(time).date));
  return numbers.every((number, index) => index === 0 || number === numbers[index - 1] + 1);
}

const weekNumber = (date: number) => Math.floor(weekOf(date) / (7 * calendarDay));
/** Counts the days from Monday to Friday only; a trading date is one of them. */
const weekdayNumber = (date: number) => 5 * weekNumber(date) + (date - weekOf(date)) / calendarDay;
const monthNumber = (date: number) => {
  const day = new Date(date);
  return 12 * day.getUTCFullYear() + day.getUTCMonth();
};
