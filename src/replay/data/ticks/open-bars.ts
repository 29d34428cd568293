import { trackExtremes } from '../../../market-time/candles/bars';
import type { Bar } from '../../../market-time/types';
import type { Tick } from './tick-line';

/** A bar with the times of the trades that set its open and its close. */
export interface OpenBar {
  bar: Bar;
  first: number;
  last: number;
}

/** Bars that are built from trades, or from shorter bars, in any order. */
export interface OpenBars {
  addTrade(start: number, tick: Tick): void;
  addBar(start: number, part: OpenBar): void;
  /** In rising time. */
  all(): OpenBar[];
}

/** No bars yet. */
export function createOpenBars(): OpenBars {
  const bars = new Map<number, OpenBar>();
  // Neighbours mostly belong to one bar.
  let latest: OpenBar | undefined;
  const find = (start: number) => (latest?.bar.time === start ? latest : (latest = bars.get(start)));

  return {
    addTrade(start, { time, price, volume }) {
      const open = find(start);
      if (!open) {
        const bar = {
          time: start,
          o: price,
          h: price,
          l: price,
          c: price,
          v: volume,
          hTime: time,
          lTime: time,
        };
        bars.set(start, (latest = { bar, first: time, last: time }));
        return;
      }
      const { bar } = open;
      if (time < open.first) {
        bar.o = price;
        open.first = time;
      }
      if (time >= open.last) {
        bar.c = price;
        open.last = time;
      }
      trackExtremes(bar, price, time);
      bar.v! += volume;
    },

    addBar(start, { bar: part, first, last }) {
      const open = find(start);
      if (!open) {
        bars.set(start, (latest = { bar: { ...part, time: start }, first, last }));
        return;
      }
      const { bar } = open;
      if (first < open.first) {
        bar.o = part.o;
        open.first = first;
      }
      if (last >= open.last) {
        bar.c = part.c;
        open.last = last;
      }
      trackExtremes(bar, part.h, part.hTime!);
      trackExtremes(bar, part.l, part.lTime!);
      bar.v! += part.v!;
    },

    all: () => [...bars.values()].sort((a, b) => a.bar.time - b.bar.time),
  };
}
