import { isWholeBar } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';

const pace = 5 * 60_000;
const memory = 12 * 3_600_000;
/** A comparison whose last candle closed so long ago says nothing about now. */
const staleAfter = 10 * 60_000;
const mostPairs = 60;
const fewestPairs = 24;
const telling = 0.4;
/** Just below 0.03 %: a quotient of prices may miss it by its last digit. */
const smallestMove = 0.0003 - 1e-12;

/** How closely two markets move together. */
export interface CorrelationLevel {
  kind: 'unavailable' | 'none' | 'positive' | 'negative';
  label: string;
}

/** What one contract says of another one. Moves are shares: 0.001 is 0.1 %. */
export interface PairReading extends CorrelationLevel {
  /** The correlation of their returns of five minutes, from -1 to 1. */
  r?: number;
  /** What the compared contract and the main one did over the horizon. */
  move?: number;
  primaryMove?: number;
  /** The main contract moved against the relation; absent while the moves or the relation are too small. */
  divergence?: boolean;
  /** The side that the compared contract speaks for. */
  vote: number;
  /** Returns that were compared. */
  count: number;
  /** In minutes. */
  horizon: number;
}

const unavailable: CorrelationLevel = { kind: 'unavailable', label: 'Corrélation indisponible' };
const degrees = [
  [0.9, 'très forte'],
  [0.7, 'forte'],
  [0.4, 'modérée'],
  [0.2, 'faible'],
] as const;

/** The words for a correlation. */
export function correlationLevel(r: number | undefined): CorrelationLevel {
  if (r === undefined || !Number.isFinite(r)) return unavailable;
  const [, degree] = degrees.find(([least]) => Math.abs(r) >= least) ?? [];
  if (!degree) return { kind: 'none', label: 'Aucune corrélation nette' };
  return r > 0
    ? { kind: 'positive', label: `Corrélation positive ${degree}` }
    : { kind: 'negative', label: `Corrélation négative ${degree}` };
}

/** Whether a bar is a whole candle of five minutes that had closed by a time. */
export function closedComparisonBar(bar: Bar, now: number): boolean {
  const { time, endTime, c } = bar;
  return (
    time % pace === 0 &&
    c > 0 &&
    c < Infinity &&
    time + pace <= now &&
    (endTime === undefined || endTime === time + pace) &&
    isWholeBar(bar)
  );
}

/** The last whole candle of five minutes that had closed by a time. */
export const lastComparisonBar = (bars: readonly Bar[], now: number): Bar | undefined =>
  bars.findLast(bar => closedComparisonBar(bar, now));

/** Whether a candle of five minutes closed so recently that it speaks for now. */
export const isFreshBar = ({ time }: Pick<Bar, 'time'>, now: number): boolean =>
  now - time - pace < staleAfter;

type Closes = ReadonlyMap<number, number>;

const closesOf = (bars: readonly Bar[], now: number): Closes =>
  new Map(bars.filter(bar => closedComparisonBar(bar, now)).map(({ time, c }) => [time, c]));

/** The closes of two contracts, and the times that both know. */
interface Pair {
  primary: Closes;
  other: Closes;
  times: number[];
  horizon: number;
}

function pairOf(
  primary: readonly Bar[],
  comparison: readonly Bar[],
  now: number,
  minutes: number,
): Pair | undefined {
  const pair = { primary: closesOf(primary, now), other: closesOf(comparison, now) };
  const times = [...pair.primary.keys()].filter(time => time >= now - memory && pair.other.has(time));
  times.sort((a, b) => a - b);
  const last = times.at(-1);
  if (last === undefined || !isFreshBar({ time: last }, now)) return undefined;
  return { ...pair, times, horizon: Math.min(240, Math.max(5, Math.round(minutes / 5) * 5)) };
}

/** What both contracts did over the horizon; nothing where its first candle is missing. */
function movesOf({ primary, other, times, horizon }: Pair): Pick<PairReading, 'move' | 'primaryMove'> {
  const last = times[times.length - 1];
  const first = last - horizon * 60_000;
  const [from, primaryFrom] = [other.get(first), primary.get(first)];
  if (from === undefined) return {};
  return {
    move: other.get(last)! / from - 1,
    primaryMove: primaryFrom === undefined ? undefined : primary.get(last)! / primaryFrom - 1,
  };
}

/** The correlation of pairs of numbers; nothing when one side never moved. */
function pearson(pairs: readonly (readonly [number, number])[]): number | undefined {
  const mean = (side: 0 | 1) => pairs.reduce((sum, pair) => sum + pair[side], 0) / pairs.length;
  const [meanX, meanY] = [mean(0), mean(1)];
  let [products, squaresX, squaresY] = [0, 0, 0];
  for (const [x, y] of pairs) {
    products += (x - meanX) * (y - meanY);
    squaresX += (x - meanX) ** 2;
    squaresY += (y - meanY) ** 2;
  }
  if (!squaresX || !squaresY) return undefined;
  return Math.max(-1, Math.min(1, products / Math.sqrt(squaresX * squaresY)));
}

const isTold = (move: number | undefined): move is number => Math.abs(move ?? 0) >= smallestMove;

/** How the returns of two contracts went together in the last hours; nothing while too few are known. */
export function returnCorrelation(
  primary: readonly Bar[],
  comparison: readonly Bar[],
  now: number,
  minutes = 30,
): PairReading | undefined {
  const pair = pairOf(primary, comparison, now, minutes);
  if (!pair) return undefined;
  const { times, horizon } = pair;
  const returnAt = (closes: Closes, time: number) => Math.log(closes.get(time)! / closes.get(time - pace)!);
  const returns = times
    .filter((time, index) => time - times[index - 1] === pace)
    .slice(-mostPairs)
    .map(time => [returnAt(pair.primary, time), returnAt(pair.other, time)] as const);
  if (returns.length < fewestPairs) return undefined;
  const r = pearson(returns);
  if (r === undefined) return undefined;

  const { move, primaryMove } = movesOf(pair);
  const vote = Math.abs(r) >= telling && isTold(move) ? Math.sign(r * move) : 0;
  const divergence = vote && isTold(primaryMove) ? Math.sign(primaryMove) !== vote : undefined;
  return { r, move, primaryMove, divergence, vote, count: returns.length, horizon, ...correlationLevel(r) };
}

/** What two contracts did over the horizon, where too little is known to compare their returns. */
export function comparisonPerformance(
  primary: readonly Bar[],
  comparison: readonly Bar[],
  now: number,
  minutes = 30,
): PairReading | undefined {
  const pair = pairOf(primary, comparison, now, minutes);
  const moves = pair && movesOf(pair);
  if (!pair || moves?.primaryMove === undefined) return undefined;
  const times = pair.times.slice(-mostPairs - 1);
  const count = times.filter((time, index) => time - times[index - 1] === pace).length;
  return { ...moves, vote: 0, count, horizon: pair.horizon, ...unavailable };
}
