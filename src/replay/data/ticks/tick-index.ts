import { minute } from '../../../market-time/time/clock';
import { createOpenBars, type OpenBar } from './open-bars';
import type { Tick } from './tick-line';
import type { TradeRange } from './types';

/** The minutes of a file, so that a later reading begins where its range does. */
export interface TickIndex {
  /** Start of each minute that holds trades, in rising time. */
  minutes: Float64Array<ArrayBuffer>;
  /** Open, high, low, close and volume of each. */
  prices: Float64Array<ArrayBuffer>;
  /** The milliseconds, within the minute, of the trades that set open, close, high and low. */
  fractions: Uint16Array<ArrayBuffer>;
  /** The byte of each minute's first line, where the lines are in rising time. */
  bytes?: Float64Array<ArrayBuffer>;
}

/** Notes the minutes of a file while it is read for the first time. */
export function createIndexer() {
  const bars = createOpenBars();
  const bytes: number[] = [];
  let latest = -Infinity;
  return {
    add(tick: Tick, at: number | undefined): void {
      const start = Math.floor(tick.second / minute) * minute;
      bars.addTrade(start, tick);
      if (start <= latest || at === undefined) return;
      latest = start;
      bytes.push(at);
    },

    finish(isChronological: boolean): TickIndex {
      const all = bars.all();
      const prices = new Float64Array(all.length * 5);
      const fractions = new Uint16Array(all.length * 4);
      for (const [index, { bar, first, last }] of all.entries()) {
        prices.set([bar.o, bar.h, bar.l, bar.c, bar.v!], index * 5);
        fractions.set(
          [first, last, bar.hTime!, bar.lTime!].map(time => time - bar.time),
          index * 4,
        );
      }
      return {
        minutes: Float64Array.from(all, ({ bar }) => bar.time),
        prices,
        fractions,
        ...(isChronological && bytes.length === all.length && { bytes: Float64Array.from(bytes) }),
      };
    },
  };
}

/** The memory of an index, which a worker can hand over without a copy. */
export const indexBuffers = ({ minutes, prices, fractions, bytes }: TickIndex): ArrayBuffer[] =>
  [minutes, prices, fractions, bytes].flatMap(column => (column ? [column.buffer] : []));

/** The position of the first minute that starts at or after a time. */
export function firstMinuteFrom({ minutes }: TickIndex, time: number): number {
  let [low, high] = [0, minutes.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (minutes[middle] < time) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The minute at a position. */
export function minuteAt({ minutes, prices, fractions }: TickIndex, position: number): OpenBar {
  const time = minutes[position];
  const [o, h, l, c, v] = prices.subarray(position * 5, position * 5 + 5);
  const [first, last, high, low] = fractions.subarray(position * 4, position * 4 + 4);
  return {
    bar: { time, o, h, l, c, v, hTime: time + high, lTime: time + low },
    first: time + first,
    last: time + last,
  };
}

/** The byte at which the trades from a time on begin; 0 where the lines are in no order. */
export function byteFrom(index: TickIndex, time: number): number {
  const { bytes } = index;
  if (!bytes?.length || time <= index.minutes[0]) return 0;
  const position = firstMinuteFrom(index, Math.floor(time / minute) * minute);
  return bytes[Math.min(position, bytes.length - 1)];
}

/** The seconds of the first and the last trade between two full minutes; nothing without a trade. */
export function indexedRange(index: TickIndex, start: number, end: number): TradeRange | undefined {
  const [from, to] = [firstMinuteFrom(index, start), firstMinuteFrom(index, end)];
  if (from >= to) return undefined;
  const secondOf = (time: number) => Math.floor(time / 1000) * 1000;
  return { first: secondOf(minuteAt(index, from).first), last: secondOf(minuteAt(index, to - 1).last) };
}
