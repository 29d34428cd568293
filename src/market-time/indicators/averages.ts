import { type PriceField, type PriceRows, readPrices } from '../candles/price-rows';
import type { Bar } from '../types';
import { mean, runningMean } from './means';

/** 100 × delta / base; null without a base. */
export function percent(delta: number, base: number | null | undefined): number | null {
  return base ? (100 * delta) / base : null;
}

/**
 * Length, bar field and label of each simple average. The position in this list is the index of every list of
 * averages.
 */
export const smaDefinitions: readonly (readonly [length: number, field: PriceField, label: string])[] = [
  [10, 'c', '10'],
  [20, 'c', '20'],
  [35, 'c', '35'],
  [50, 'c', '50'],
  [100, 'c', '100'],
  [200, 'h', '200 High'],
  [200, 'c', '200 Close'],
  [200, 'l', '200 Low'],
];

/** An exponential average; `color` is that of its price level on the chart. */
export interface EmaDefinition {
  length: number;
  field: PriceField;
  label: string;
  color?: string;
}

const emaColors = ['#f399ce', '#ffdf76', '#ffb87d', '#f68946'];

/** The exponential averages, in the order of `smaDefinitions`. */
export const emaDefinitions: readonly EmaDefinition[] = smaDefinitions.map(([length, field, label], i) => ({
  length,
  field,
  label,
  ...(emaColors[i] && { color: emaColors[i] }),
}));

/** The alert type of a price that crosses each exponential average. */
export const emaPriceTypes: readonly string[] = emaDefinitions.map(({ label }) => `Prix / EMA ${label}`);

/** Positions of the averages of the close: 10, 20, 35, 50, 100, 200. */
export const closeSmaIndices: readonly number[] = smaDefinitions.flatMap(([, field], i) =>
  field === 'c' ? [i] : [],
);

/** The simple average at each bar, null before there are `length` bars. */
export function smaSeries(
  bars: readonly Pick<Bar, PriceField>[],
  length: number,
  field: PriceField = 'c',
): (number | null)[] {
  const next = runningMean(length);
  return bars.map(bar => next(bar[field]) ?? null);
}

/** The exponential average after one more price. */
export function emaStep(previous: number, price: number, length: number): number {
  return previous + (price - previous) * (2 / (length + 1));
}

/**
 * The exponential average of a stream: each call takes the next price and answers the average once there are `length`
 * of them. It starts with their mean.
 */
export function runningEma(length: number): (price: number) => number | undefined {
  const first: number[] = [];
  let value: number | undefined;
  return price => {
    if (value !== undefined) value = emaStep(value, price, length);
    else if (first.push(price) === length) value = mean(first);
    return value;
  };
}

/** The exponential average at each bar, seeded with the mean of the first `length` bars and null before. */
export function emaSeries(
  bars: readonly Pick<Bar, PriceField>[],
  length: number,
  field: PriceField = 'c',
): (number | null)[] {
  const next = runningEma(length);
  return bars.map(bar => next(bar[field]) ?? null);
}

/** Where an average stands and how long the closes have kept to one side of it. */
export interface AverageMetrics {
  value: number;
  /** Per cent change over the last five values. */
  change: number | null;
  /** The side of the last close: 1 above, -1 below, 0 on the average. */
  direction: number;
  /** The latest bars that closed on that side. */
  count: number;
  /** They reach back to the average's first value. */
  capped: boolean;
}

let shared = new Float64Array(1024);

/** Room for numbers that are needed until the next call only: making new arrays takes longer than the averages. */
function workingRoom(length: number): Float64Array {
  if (length > shared.length) shared = new Float64Array(2 * length);
  return shared.subarray(0, length);
}

/** The metrics of an average from its values; the last of them belongs to the last price. */
function metricsOf({ c: closes }: PriceRows, values: ArrayLike<number>): AverageMetrics | null {
  if (!values.length) return null;
  const last = values.length - 1;
  const offset = closes.length - values.length;
  const value = values[last];
  const earlier = values[last - 5];
  const direction = Math.sign(closes[offset + last] - value);
  let count = 0;
  if (direction)
    while (count <= last && Math.sign(closes[offset + last - count] - values[last - count]) === direction)
      count++;
  return {
    value,
    change: percent(value - earlier, earlier),
    direction,
    count,
    capped: count > 0 && count === values.length,
  };
}

/** The metrics of a simple average; null before it has a value. */
export function smaMetrics(
  bars: readonly Pick<Bar, PriceField>[],
  length: number,
  field?: PriceField,
): AverageMetrics | null {
  return simpleMetrics(readPrices(bars), length, field);
}

/** Like `smaMetrics`, from prices that were read once for many averages. */
export function simpleMetrics(
  prices: PriceRows,
  length: number,
  field: PriceField = 'c',
): AverageMetrics | null {
  // From the newest bar backwards, as far as the streak and the change reach: closing one more bar costs no more in a
  // long history than in a short one.
  const next = runningMean(length, workingRoom(length));
  const row = prices[field];
  const values: number[] = [];
  let streak = true;
  let direction = 0;
  for (let i = row.length - 1; i >= 0 && (streak || values.length < 6); i--) {
    const value = next(row[i]);
    if (value === undefined) continue;
    const side = Math.sign(prices.c[i + length - 1] - value);
    if (!values.length) direction = side;
    streak &&= side !== 0 && side === direction;
    values.push(value);
  }
  return metricsOf(prices, values.reverse());
}

/**
 * The metrics of an exponential average, from prices that were read once for many averages; null before it has a value.
 */
export function exponentialMetrics(
  prices: PriceRows,
  length: number,
  field: PriceField = 'c',
): AverageMetrics | null {
  const row = prices[field];
  if (row.length < length) return null;
  const values = workingRoom(row.length - length + 1);
  let value = mean(row.subarray(0, length));
  values[0] = value;
  for (let i = 1; i < values.length; i++) {
    value = emaStep(value, row[i + length - 1], length);
    values[i] = value;
  }
  return metricsOf(prices, values);
}

/** A short and a long average of the close whose crossing is an alert. */
export interface AveragePair {
  kind: 'SMA' | 'EMA';
  label: string;
  alertTypes: { Bull: string; Bear: string };
  /** Their positions in a list of averages. */
  indices: readonly [short: number, long: number];
}

function averagePairs(kind: AveragePair['kind']): AveragePair[] {
  const position = (length: number) => closeSmaIndices.find(i => smaDefinitions[i][0] === length)!;
  return [
    [10, 20],
    [20, 50],
    [50, 200],
  ].map(([short, long]) => ({
    kind,
    label: `${short} vs ${long}`,
    alertTypes: { Bull: `${kind} ${short} > ${long}`, Bear: `${kind} ${short} < ${long}` },
    indices: [position(short), position(long)],
  }));
}

export const smaPairs: readonly AveragePair[] = averagePairs('SMA');
export const emaPairs: readonly AveragePair[] = averagePairs('EMA');

/** The values of a pair and the side on which the short one stands. */
export interface PairComparison {
  left: number;
  right: number;
  direction: number;
}

/** A list of averages in the order of `smaDefinitions`; those without a value yet are missing. */
export type Averages = readonly (Pick<AverageMetrics, 'value'> | null | undefined)[];

/** Averages closer than this are equal. */
const equalWithin = 1e-8;

/** Compares the averages of a pair; null while one of them is missing. */
export function compareAveragePair(
  averages: Averages | null | undefined,
  pair: Pick<AveragePair, 'indices'>,
): PairComparison | null {
  const left = averages?.[pair.indices[0]]?.value ?? Number.NaN;
  const right = averages?.[pair.indices[1]]?.value ?? Number.NaN;
  if (!Number.isFinite(left) || !Number.isFinite(right)) return null;
  const difference = left - right;
  return { left, right, direction: Math.abs(difference) <= equalWithin ? 0 : Math.sign(difference) };
}

/** The side that the short average has just reached. Averages that merely meet have not crossed. */
export function averagePairCrossing(
  previous: PairComparison | null | undefined,
  current: PairComparison | null | undefined,
): 'Bull' | 'Bear' | null {
  if (!previous || !current || previous.direction === current.direction || !current.direction) return null;
  return current.direction > 0 ? 'Bull' : 'Bear';
}
