import { minute } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';

/** Some trades: their contracts, their number and the times of the first and the last. */
export interface TradeSum {
  volume: number;
  trades: number;
  first: number;
  last: number;
}

/** The trades at a price, in the second that starts at `second` where they are ranked so. */
export interface PriceLevel extends TradeSum {
  price: number;
  second?: number;
}

/** The trades of a unit of time. */
export interface VolumePeriod extends TradeSum, Span {}

/** The rows of an analysis and the number of trades behind them. */
export interface TradeVolumes<Row = PriceLevel | VolumePeriod> {
  rows: Row[];
  transactions: number;
}

/** Takes trades one by one. */
export interface TradeCounter<Row = PriceLevel | VolumePeriod> {
  add(time: number, price: number, volume: number): void;
  result(): TradeVolumes<Row>;
}

/** How the trades of a window are summed: by unit of `minutes`, by second and price, or by price. */
export interface TradeQuestion {
  window: Span;
  grouping: 'timeframe' | 'second' | 'period';
  minutes?: number;
}

const rankedRows = 100;

const noTrades = (time: number): TradeSum => ({ volume: 0, trades: 0, first: time, last: time });

function addTrade(sum: TradeSum, time: number, volume: number): void {
  sum.volume += volume;
  sum.trades++;
  sum.first = Math.min(sum.first, time);
  sum.last = Math.max(sum.last, time);
}

const byRank = (a: PriceLevel, b: PriceLevel) =>
  b.volume - a.volume || (a.second ?? 0) - (b.second ?? 0) || b.price - a.price;

/**
 * Ranks prices, or prices in each second, by their contracts. Past `room` levels, more than the live market can fill,
 * only the best of the finished seconds are kept: a file that then goes back in time is refused.
 */
export function volumeStatRanking(bySecond = false, room = 300_000): TradeCounter<PriceLevel> {
  const seconds = new Map<number | undefined, Map<number, PriceLevel>>();
  let settled: PriceLevel[] = [];
  let settledBefore = -Infinity;
  let added = 0;
  let transactions = 0;

  function best(levels: Map<number, PriceLevel>[]): PriceLevel[] {
    return [...settled, ...levels.flatMap(prices => [...prices.values()])].sort(byRank).slice(0, rankedRows);
  }

  function settle(before: number): void {
    const finished = [...seconds].filter(([second]) => second! < before);
    settled = best(finished.map(([, prices]) => prices));
    for (const [second] of finished) seconds.delete(second);
    settledBefore = Math.max(settledBefore, before);
    added = 0;
  }

  return {
    add(time, price, volume) {
      if (!Number.isFinite(time + price + volume) || volume <= 0) return;
      if (time < settledBefore) throw new Error('Trie le fichier par date et heure avant l’analyse.');
      const second = bySecond ? Math.floor(time / 1000) * 1000 : undefined;
      let prices = seconds.get(second);
      if (!prices) seconds.set(second, (prices = new Map()));
      let level = prices.get(price);
      if (!level) {
        prices.set(price, (level = { price, second, ...noTrades(time) }));
        added++;
      }
      addTrade(level, time, volume);
      transactions++;
      // A trade may be written a little late.
      if (second !== undefined && added > room) settle(second - minute);
    },
    result: () => ({ rows: best([...seconds.values()]), transactions }),
  };
}

/** Sums the trades of a window by units of some minutes, or as a whole. */
export function volumeStatTotals(window: Span, minutes?: number): TradeCounter<VolumePeriod> {
  const width = minutes ? Math.round(minutes * minute) : window.end - window.start;
  const periods = new Map<number, VolumePeriod>();
  let transactions = 0;
  return {
    add(time, _price, volume) {
      if (!(time >= window.start && time < window.end && volume > 0 && volume < Infinity)) return;
      const start = window.start + Math.floor((time - window.start) / width) * width;
      let period = periods.get(start);
      if (!period)
        periods.set(start, (period = { start, end: Math.min(start + width, window.end), ...noTrades(time) }));
      addTrade(period, time, volume);
      transactions++;
    },
    result: () => ({ rows: [...periods.values()].sort((a, b) => a.start - b.start), transactions }),
  };
}

/** The counter that answers a question. */
export const tradeCounter = ({ window, grouping, minutes }: TradeQuestion): TradeCounter =>
  grouping === 'timeframe' ? volumeStatTotals(window, minutes) : volumeStatRanking(grouping === 'second');
