import { trueRange } from '../../market-time/indicators/oscillators';
import { roundToTick } from '../../market-time/levels/price-grid';
import type { HistoryBar, SourceBar } from '../types';
import type { RunPlan } from './plan';
import type { BacktestConfig, BacktestTrade, TestPosition } from './types';

/** Why a position ends, and at which price before slippage. */
export interface Exit {
  price: number;
  reason: string;
  ambiguous?: boolean;
}

/** The price of a buy (1) or a sale (-1): slippage always costs. */
const fill = (price: number, direction: number, { slippage, tickSize }: BacktestConfig) =>
  roundToTick(price + direction * slippage * tickSize, tickSize);

/** A position taken at the open of a bar. */
export function openPosition(
  config: BacktestConfig,
  { time, o, contractCode }: HistoryBar,
  entryIndex: number,
  quantity: number,
  cutoff: number,
): TestPosition {
  const { side, stop, target, tickSize } = config;
  const entry = fill(o, side, config);
  return {
    entry,
    side,
    entryTime: time,
    entryIndex,
    quantity,
    cutoff,
    contractCode,
    stop: stop > 0 ? roundToTick(entry - stop * side, tickSize) : undefined,
    target: target > 0 ? roundToTick(entry + target * side, tickSize) : undefined,
    atrStop: undefined,
    mae: 0,
    mfe: 0,
  };
}

const pointsAt = ({ entry, side }: TestPosition, price: number) => (side > 0 ? price - entry : entry - price);

/** Widens the excursions of a position to a price. */
export function recordExcursion(position: TestPosition, price: number): void {
  const points = pointsAt(position, price);
  position.mae = Math.min(position.mae, points);
  position.mfe = Math.max(position.mfe, points);
}

/** The trade that a position makes, on top of the balance before it. */
export function closedTrade(
  config: BacktestConfig,
  position: TestPosition,
  { price, reason, ambiguous = false }: Exit,
  exitTime: number,
  exitIndex: number,
  before: number,
): BacktestTrade {
  const exit = fill(price, -position.side, config);
  recordExcursion(position, exit);
  const gross = pointsAt(position, exit) * position.quantity * config.pointValue;
  const fees = config.fee * position.quantity;
  const net = gross - fees;
  return {
    ...position,
    exit,
    exitTime,
    exitIndex,
    reason,
    gross,
    fees,
    net,
    balance: before + net,
    ambiguous,
  };
}

/** The reason for closing a position that has lasted too long at the open of a bar. */
export function overdue(config: BacktestConfig, position: TestPosition, bar: SourceBar): string | undefined {
  const mark = pointsAt(position, bar.o) * config.pointValue - config.fee;
  const limit = mark < 0 ? config.loser : mark > 0 ? config.winner : 0;
  if (!(limit > 0 && bar.time - position.entryTime >= limit)) return undefined;
  return mark < 0 ? 'Durée maximale · perte' : 'Durée maximale · gain';
}

function tighter(side: number, one: number | undefined, other: number | undefined): number | undefined {
  if (one === undefined || other === undefined) return one ?? other;
  return side > 0 ? Math.max(one, other) : Math.min(one, other);
}

/** Where a bar ends a position. A bar doesn't tell which of both came first, so the stop does. */
export function stopOrTarget(
  { stopNeedsExit, targetNeedsExit }: RunPlan,
  position: TestPosition,
  { o, h, l }: SourceBar,
  condition: boolean,
): Exit | undefined {
  const { side } = position;
  const fixedStop = stopNeedsExit && !condition ? undefined : position.stop;
  const stop = tighter(side, fixedStop, position.atrStop) ?? -side * Infinity;
  const target = (targetNeedsExit && !condition ? undefined : position.target) ?? side * Infinity;
  if ((o - stop) * side <= 0) return { price: o, reason: 'Stop à l’ouverture' };
  if ((o - target) * side >= 0) return { price: o, reason: 'Cible à l’ouverture' };
  const isStopped = side > 0 ? l <= stop : h >= stop;
  const isReached = side > 0 ? h >= target : l <= target;
  if (isStopped && isReached)
    return { price: stop, reason: 'Stop prioritaire · bougie ambiguë', ambiguous: true };
  if (isStopped) return { price: stop, reason: 'Stop' };
  return isReached ? { price: target, reason: 'Cible' } : undefined;
}

/** The plain mean of the true ranges of the latest bars. */
export function averageTrueRange(closed: readonly SourceBar[], length: number): number | undefined {
  if (!(length >= 1 && closed.length > length)) return undefined;
  let sum = 0;
  for (let i = closed.length - length; i < closed.length; i++) sum += trueRange(closed[i], closed[i - 1].c);
  return sum / length;
}

/** Draws the trailing stop after a close; it never gives way. */
export function trailStop(
  { atrLength, atrFactor, tickSize }: BacktestConfig,
  position: TestPosition,
  closed: readonly SourceBar[],
  close: number,
): void {
  const atr = averageTrueRange(closed, atrLength);
  if (atr === undefined) return;
  const proposed = roundToTick(close - atr * atrFactor * position.side, tickSize);
  position.atrStop = tighter(position.side, position.atrStop, proposed);
}
