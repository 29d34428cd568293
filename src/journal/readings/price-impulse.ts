import {
  barAtTime,
  hasAllTrades,
  isFirstOfContract,
  isWholeBar,
  soundPrices,
} from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { JournalSource } from '../types';

/** A one-way move of the last 15 minutes. It describes the market and never changes a bias. */
export interface PriceImpulse {
  direction: number;
  strength: 'strong' | 'extreme';
  points: number;
  /** Share of the reference price. */
  percent: number;
  /** Multiple of the session's usual 15 minutes, once enough of them are known. */
  multiple?: number;
  from: number;
  to: number;
  durationMs: number;
  reference: number;
  high: number;
  low: number;
  /** The forming minute and the live price are part of it. */
  provisional: boolean;
}

export interface PriceImpulseOptions {
  now: number;
  quote?: { price: number; time: number };
  tickSize?: number;
  sessionStart?: number;
  repairedMinutes?: readonly Bar[];
}

const windowLength = 15 * minute;
const baselineReach = 240 * minute;
const leastSamples = 5;
const quoteLife = 15_000;

/** Whether a bar holds the trades of one minute of one contract, all of them within the minute. */
function isUsableMinute(bar: Bar, from: number, through: number, forming: boolean): boolean {
  const { time, endTime, firstTrade, lastTrade, lastTime, hTime, lTime } = bar;
  if (time !== from || !soundPrices(bar)) return false;
  if (endTime !== undefined && endTime !== from + minute) return false;
  if (!(forming ? hasAllTrades : isWholeBar)(bar)) return false;
  if (bar.continuous || bar.fallbackSource || isFirstOfContract(bar)) return false;
  return [firstTrade, lastTrade, lastTime, hTime, lTime].every(
    stamp => stamp === undefined || (stamp >= from && stamp <= through),
  );
}

interface Path {
  reference: number;
  last: number;
  high: number;
  low: number;
  /** Points covered in both directions, gaps included. */
  travel: number;
  contract?: string;
}

const contractOf = ({ contractCode, contractId, localSymbol }: Bar) =>
  contractCode ?? contractId ?? localSymbol;

/** Adds a minute to a path; false when it belongs to another contract. */
function extend(path: Path, bar: Bar, close = bar.c): boolean {
  const contract = contractOf(bar);
  if (contract !== undefined && contract !== (path.contract ??= contract)) return false;
  path.travel += Math.abs(bar.o - path.last) + Math.abs(close - bar.o);
  path.last = close;
  path.high = Math.max(path.high, bar.h, close);
  path.low = Math.min(path.low, bar.l, close);
  return true;
}

/** Follows every minute from `from` to `through`; nothing when one is missing. */
function pathOver(
  minuteAt: (time: number) => Bar | undefined,
  from: number,
  through: number,
  contract?: string,
): Path | undefined {
  const reference = minuteAt(from)?.o;
  if (!reference) return undefined;
  const path: Path = { reference, last: reference, high: reference, low: reference, travel: 0, contract };
  for (let time = from; time < through; time += minute) {
    const bar = minuteAt(time);
    if (!bar || !extend(path, bar)) return undefined;
  }
  return path;
}

function median(values: number[]): number {
  values.sort((a, b) => a - b);
  const middle = values.length >> 1;
  return values.length % 2 ? values[middle] : (values[middle - 1] + values[middle]) / 2;
}

/** The move of the last 15 minutes, where it is strong for the session. */
export function priceImpulse(
  source: JournalSource | readonly Bar[] | undefined,
  { now, quote, tickSize = 0, sessionStart = -Infinity, repairedMinutes }: PriceImpulseOptions,
): PriceImpulse | undefined {
  if (!source || !Number.isFinite(now)) return undefined;
  const series = 'closed' in source ? source : { closed: source };
  if (series.partial || series.incomplete) return undefined;
  const lists = [series.sessionMinutes, series.closed, repairedMinutes];
  const through = Math.floor(now / minute) * minute;
  const from = through - windowLength;
  const minuteAt = (time: number) => {
    for (const list of lists) {
      const bar = list && barAtTime(list, time);
      if (bar && isUsableMinute(bar, time, time + minute, false)) return bar;
    }
    return undefined;
  };

  const { current } = series;
  const isQuoted =
    quote !== undefined &&
    quote.time >= through &&
    quote.time <= now &&
    now - quote.time <= quoteLife &&
    quote.price > 0 &&
    quote.price < Infinity;
  const forming =
    isQuoted && current && isUsableMinute(current, through, quote.time, true) ? current : undefined;
  // A started minute takes the place of the oldest one.
  const start = forming && quote!.time > through ? from + minute : from;
  if (start < sessionStart) return undefined;

  const path = pathOver(minuteAt, start, through, forming && contractOf(forming));
  if (!path || (forming && !extend(path, forming, quote!.price))) return undefined;
  const { reference, last, high, low, travel, contract } = path;
  const points = last - reference;
  const direction = Math.sign(points);
  const size = Math.abs(points);
  const range = high - low;
  const finish = direction > 0 ? last - low : high - last;
  if (!direction || size < 0.65 * range || size < 0.6 * travel || finish < 0.75 * range) return undefined;

  const earliest = Math.max(sessionStart, from - baselineReach);
  const samples: number[] = [];
  for (let end = from; end - windowLength >= earliest; end -= windowLength) {
    const earlier = pathOver(minuteAt, end - windowLength, end, contract);
    if (earlier) samples.push((earlier.high - earlier.low) / earlier.reference);
  }
  const percent = points / reference;
  const share = Math.abs(percent);
  const tickShare = Number.isFinite(tickSize) ? (8 * tickSize) / reference : 0;
  const multiple =
    samples.length >= leastSamples ? share / Math.max(median(samples), 0.0005, tickShare) : undefined;
  const reaches = (least: number, times: number, alone: number) =>
    multiple === undefined ? share >= alone : share >= least && multiple >= times;
  const strength = reaches(0.0075, 5, 0.02) ? 'extreme' : reaches(0.0025, 2.5, 0.01) ? 'strong' : undefined;
  if (!strength) return undefined;
  const to = forming ? quote!.time : through;
  return {
    direction,
    strength,
    points,
    percent,
    multiple,
    from: start,
    to,
    durationMs: to - start,
    reference,
    high,
    low,
    provisional: forming !== undefined,
  };
}
