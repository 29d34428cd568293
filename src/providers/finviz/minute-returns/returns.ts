import { minute } from '../../../market-time/time/clock';
import { nasdaqSymbols } from '../events/event';
import type { FinvizQuote, FinvizQuoteSnapshot } from '../quotes';
import { type ClosedMinute, completedMinuteBars, reachesAsFar } from './closed-minutes';
import { type CashSession, historySession } from './session';

/** The way from one price to another. */
export interface PriceChange {
  percent: number;
  changeUsd: number;
  referencePrice: number;
}

/** The change of a price; undefined unless both prices are known. */
export function finvizPricePerformance(
  price: number | undefined,
  referencePrice: number | undefined,
): PriceChange | undefined {
  const isPrice = (value: number | undefined) => value! > 0 && value! < Infinity;
  if (!isPrice(price) || !isPrice(referencePrice)) return undefined;
  const changeUsd = price! - referencePrice!;
  return { percent: (changeUsd / referencePrice!) * 100, changeUsd, referencePrice: referencePrice! };
}

/** The change of a stock over some minutes. */
export interface FinvizPeriodReturn extends PriceChange {
  start: number;
  end: number;
  source: string;
  /** Made from closed minutes, not from the quotes that came in. */
  historical?: true;
}

/** Changes by symbol and by their minutes. */
export type FinvizReturns = ReadonlyMap<string, Record<number, FinvizPeriodReturn>>;

/** Follows the quotes of the index and tells how far each stock has gone. */
export interface FinvizHeatmapReturns {
  /** Takes in a newer snapshot; any other one changes nothing. */
  update(snapshot: FinvizQuoteSnapshot): FinvizReturns;
  /** Takes in closed minutes by symbol. */
  seed(histories: ReadonlyMap<string, readonly ClosedMinute[]>): FinvizReturns;
  clear(): void;
}

/** The lengths of the changes, in minutes. */
const returnMinutes = [1, 5, 15, 30, 60] as const;

const tolerance = 12_000;
const retention = 60 * minute + tolerance;
const longestGap = 2 * minute;

interface Sample {
  time: number;
  price: number;
}

/** The last sample taken by a time. */
function sampleAt(samples: readonly Sample[], time: number): Sample | undefined {
  let [low, high] = [0, samples.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (samples[middle].time <= time) low = middle + 1;
    else high = middle;
  }
  return samples[low - 1];
}

/** The price at a whole minute of a session, as its closed minutes tell it. */
function priceAt(minutes: readonly ClosedMinute[], session: CashSession, time: number): number | undefined {
  if (time === session.start) return minutes.find(found => found.time === time)?.o;
  return minutes.find(({ endTime }) => endTime === time)?.c;
}

/** The changes that the closed minutes of a session tell at a time. */
function candlePerformance(
  minutes: readonly ClosedMinute[],
  session: CashSession,
  time: number,
): Record<number, FinvizPeriodReturn> {
  const returns: Record<number, FinvizPeriodReturn> = {};
  const reference = Math.min(time, session.end);
  const latest = minutes.findLast(({ endTime }) => endTime <= reference);
  if (!latest || reference - latest.endTime > longestGap) return returns;
  for (const length of returnMinutes) {
    const start = latest.endTime - length * minute;
    const change = finvizPricePerformance(latest.c, priceAt(minutes, session, start));
    if (!change) continue;
    const source = 'Finviz Elite · bougies clôturées 1 min';
    returns[length] = { ...change, start, end: latest.endTime, source, historical: true };
  }
  return returns;
}

/** Starts without any knowledge. */
export function createFinvizHeatmapReturns(): FinvizHeatmapReturns {
  const samples = new Map<string, Sample[]>();
  const candles = new Map<string, ClosedMinute[]>();
  let latestTime = 0;
  let quotes: readonly FinvizQuote[] = [];
  let session: CashSession | undefined;
  let isTrading = false;
  let result: FinvizReturns = new Map();

  function addSample(symbol: string, price: number): void {
    const known = samples.get(symbol) ?? [];
    const isSameSecond = known.length > 0 && sameSecond(known.at(-1)!.time, latestTime);
    if (isSameSecond) known.pop();
    known.push({ time: latestTime, price });
    const outdated = known.findIndex(({ time }) => time >= latestTime - retention);
    if (outdated > 0) known.splice(0, outdated);
    samples.set(symbol, known);
  }

  /** The price of a stock so many minutes ago: a quote of then, else the close of the minute that had just ended. */
  function baselineOf(symbol: string, length: number): Sample | undefined {
    const time = latestTime - length * minute;
    const sample = sampleAt(samples.get(symbol) ?? [], time);
    if (sample && time - sample.time <= tolerance) return sample;
    // That close may be a minute too old, which would double the shortest length.
    if (length === 1) return undefined;
    const start = time - (time % minute);
    const price = priceAt(candles.get(symbol) ?? [], session!, start);
    return price === undefined ? undefined : { time: start, price };
  }

  /** How far the present quote of a stock is from its earlier prices. */
  function quotedReturns(symbol: string, price: number): Record<number, FinvizPeriodReturn> {
    const returns: Record<number, FinvizPeriodReturn> = {};
    for (const length of returnMinutes) {
      const baseline = baselineOf(symbol, length);
      const change = finvizPricePerformance(price, baseline?.price);
      if (!change) continue;
      const source = 'Finviz Elite · cotations reçues';
      returns[length] = { ...change, start: baseline!.time, end: latestTime, source };
    }
    return returns;
  }

  function compute(): FinvizReturns {
    const returns = new Map<string, Record<number, FinvizPeriodReturn>>();
    const prices = new Map(quotes.map(({ symbol, price }) => [symbol, price]));
    for (const symbol of new Set([...prices.keys(), ...candles.keys()])) {
      const price = prices.get(symbol);
      const closed = candlePerformance(candles.get(symbol) ?? [], session!, latestTime);
      const isQuoted = isTrading && price !== undefined;
      // While the price is known, no change of some minutes ago stands in for the present one.
      const found = isQuoted
        ? { ...(closed[1] && { 1: closed[1] }), ...quotedReturns(symbol, price) }
        : closed;
      if (Object.keys(found).length) returns.set(symbol, found);
    }
    return (result = returns);
  }

  return {
    update(snapshot) {
      const { fetchedAt } = snapshot;
      const isNews = Number.isSafeInteger(fetchedAt) && fetchedAt > latestTime && fetchedAt < 8.64e15;
      if (!isNews || !Array.isArray(snapshot.quotes)) return result;
      const current = historySession(fetchedAt);
      const nowTrading = fetchedAt >= current.start && fetchedAt < current.end;
      if (current.date !== session?.date) candles.clear();
      if (current.date !== session?.date || nowTrading !== isTrading) samples.clear();
      session = current;
      isTrading = nowTrading;
      latestTime = fetchedAt;
      quotes = snapshot.quotes.filter(
        ({ symbol, price }) => nasdaqSymbols.has(symbol) && price > 0 && price < Infinity,
      );
      if (isTrading) for (const { symbol, price } of quotes) addSample(symbol, price);
      return compute();
    },
    seed(histories) {
      if (!session) return result;
      for (const [symbol, rows] of histories) {
        const found = nasdaqSymbols.has(symbol) ? completedMinuteBars(rows, session, session.end) : [];
        if (reachesAsFar(found, candles.get(symbol))) candles.set(symbol, found);
      }
      return compute();
    },
    clear() {
      samples.clear();
      candles.clear();
      latestTime = 0;
      quotes = [];
      session = undefined;
      isTrading = false;
      result = new Map();
    },
  };
}

const sameSecond = (a: number, b: number) => Math.floor(a / 1000) === Math.floor(b / 1000);
