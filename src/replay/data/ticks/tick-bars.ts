import { firstBarFrom } from '../../../market-time/candles/bars';
import { calendarDay, globexBounds, minute } from '../../../market-time/time/clock';
import type { Bar, Span } from '../../../market-time/types';
import { contextOf } from '../contexts';
import { nativeReplayFrames, replayContextCount, replayGrid, spanGrid } from '../frames';
import { type PackedHours, PackedReplaySeconds, type ReplaySecondIndex } from '../packed-seconds';
import type { ReplayContext } from '../types';
import { createMinuteOwner, type MinuteOwner } from './minute-owners';
import { createOpenBars, type OpenBars } from './open-bars';
import { readTicks } from './scans';
import { firstMinuteFrom, minuteAt, type TickIndex } from './tick-index';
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

const finished = (bars: OpenBars): Bar[] => bars.all().map(({ bar }) => bar);

/** Builds the seconds of a range and the minutes and days before it, in one pass over the files. */
export async function readReplayTicks(
  sources: readonly TickSource[],
  { start, end }: Span,
  reading: TickReading,
): Promise<TickBars> {
  const seconds = new PackedReplaySeconds();
  const minutes = createOpenBars();
  const daily = createOpenBars();
  const days = spanGrid(globexBounds);
  const [recent, warm] = [start - 2 * calendarDay, start - 30 * calendarDay];
  /** The minutes before it are taken from where they were noted. */
  const firstRead = Math.ceil(recent / minute) * minute;
  let nextTick = Infinity;
  let isValid = false;

  function takeNoted(index: TickIndex, { counts, handover }: MinuteOwner): void {
    const stop = firstMinuteFrom(index, Math.min(firstRead, handover));
    for (let position = 0; position < stop; position++) {
      const time = index.minutes[position];
      if (!counts(time)) continue;
      const part = minuteAt(index, position);
      if (time < days.endTime(time)) daily.addBar(days.bucketTime(time), part);
      if (time >= warm) minutes.addBar(time, part);
    }
  }

  for (const [number, { coverage, index }] of sources.entries()) {
    if (Number.isFinite(coverage?.first)) isValid = true;
    if (coverage && coverage.first >= end) {
      nextTick = Math.min(nextTick, coverage.first);
      continue;
    }
    const owner = createMinuteOwner(sources, number);
    const isNoted = index?.bytes !== undefined;
    if (isNoted) takeNoted(index, owner);
    const take = (tick: Tick) => {
      const { second, time } = tick;
      isValid = true;
      if (second >= end) {
        nextTick = Math.min(nextTick, second);
        return !coverage?.chronological;
      }
      if (!owner.counts(time)) return true;
      if (second >= recent) seconds.add(second, tick.price, tick.volume, time);
      if (time >= start || (isNoted && second < Math.min(firstRead, owner.handover))) return true;
      if (time < days.endTime(time)) daily.addTrade(days.bucketTime(time), tick);
      if (second >= warm) minutes.addTrade(Math.floor(second / minute) * minute, tick);
      return true;
    };
    await readTicks(sources, number, reading, take, Math.min(recent, owner.handover));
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
