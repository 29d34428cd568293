import { firstBarFrom, trackExtremes } from '../../../market-time/candles/bars';
import { calendarDay, globexBounds, minute } from '../../../market-time/time/clock';
import type { Bar, Span } from '../../../market-time/types';
import { contextOf } from '../contexts';
import { nativeReplayFrames, replayContextCount, replayGrid, spanGrid } from '../frames';
import { type PackedHours, PackedReplaySeconds, type ReplaySecondIndex } from '../packed-seconds';
import type { ReplayContext } from '../types';
import { readTicks } from './scans';
import type { Tick } from './tick-line';
import type { TickReading, TickSource } from './types';

/** The bars that tick files hold for a range. */
export interface TickBars {
  /** From two days before the start to the end. */
  seconds: ReplaySecondIndex;
  /** Of the 30 days before the start. */
  minutes: Bar[];
  /** Of everything before the start. */
  daily: Bar[];
  /** The first trade from the end on. */
  nextTick?: number;
}

/** A replay from tick files as plain data. */
export interface TickReplay {
  packed: PackedHours;
  /** By the key of each fixed unit. */
  candles: Map<string, Pick<ReplayContext, 'history' | 'current'>>;
  nextTick?: number;
}

/** Bars being built from trades in any order, with the times of the trades that set their open and close. */
type OpenBars = Map<number, { bar: Bar; first: number; last: number }>;

function addTrade(bars: OpenBars, start: number, { time, price, volume }: Tick): void {
  const open = bars.get(start);
  if (!open) {
    const bar = { time: start, o: price, h: price, l: price, c: price, v: volume, hTime: time, lTime: time };
    bars.set(start, { bar, first: time, last: time });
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
}

const finished = (bars: OpenBars) => [...bars.values()].map(({ bar }) => bar).sort((a, b) => a.time - b.time);

/** Builds the seconds of a range and the minutes and days before it, in one pass over the files. */
export async function readReplayTicks(
  sources: readonly TickSource[],
  { start, end }: Span,
  reading: TickReading,
): Promise<TickBars> {
  const seconds = new PackedReplaySeconds();
  const minutes: OpenBars = new Map();
  const daily: OpenBars = new Map();
  const days = spanGrid(globexBounds);
  const [recent, warm] = [start - 2 * calendarDay, start - 30 * calendarDay];
  let nextTick = Infinity;
  let isValid = false;
  for (const [index, { coverage }] of sources.entries()) {
    if (Number.isFinite(coverage?.first)) isValid = true;
    if (coverage && coverage.first >= end) {
      nextTick = Math.min(nextTick, coverage.first);
      continue;
    }
    await readTicks(sources, index, reading, tick => {
      const { second, time } = tick;
      isValid = true;
      if (second >= end) {
        nextTick = Math.min(nextTick, second);
        return !coverage?.chronological;
      }
      if (second >= recent) seconds.add(second, tick.price, tick.volume, time);
      if (time >= start) return true;
      if (time < days.endTime(time)) addTrade(daily, days.bucketTime(time), tick);
      if (second >= warm) addTrade(minutes, Math.floor(second / minute) * minute, tick);
      return true;
    });
  }
  if (!isValid) throw new Error('Format attendu : date, prix et volume, comme dans les fichiers ENQ TXT.');
  return {
    seconds: seconds.finish(),
    minutes: finished(minutes),
    daily: finished(daily),
    nextTick: Number.isFinite(nextTick) ? nextTick : undefined,
  };
}

/** Makes the candles of every fixed unit at the start, so that only those have to reach the page. */
export function tickReplayOf(bars: TickBars, start: number, count: number): TickReplay {
  const { seconds, minutes, daily, nextTick } = bars;
  const secondsBefore = seconds.slice(0, firstBarFrom(seconds, start));
  const candles: TickReplay['candles'] = new Map();
  for (const frame of nativeReplayFrames) {
    const parts = frame.key === '1d' ? daily : frame.unit === 1 ? secondsBefore : minutes;
    const { history, current } = contextOf(parts, replayGrid(frame), start, replayContextCount(frame, count));
    candles.set(frame.key, { history, current });
  }
  return { packed: seconds.packed, candles, nextTick };
}
