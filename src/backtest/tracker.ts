import { tradesPerTickBar } from '../market-time/candles/bars';
import { roundToTick } from '../market-time/levels/price-grid';
import { globexBounds, globexStartAfterClose, sessionClock } from '../market-time/time/clock';
import { testFrameDurations } from './frames';
import type { BarProfile, ProfileLevel, SourceBar, TestTracker, TrackerBar } from './types';

const slotSize = 50;

/** The period that a source bar belongs to: what tells it from the next one, and its bounds. */
export interface Bucket {
  key: number;
  start: number;
  end: number;
}

/** Finds the period of one source bar after the other. */
export function bucketReader(frame: string): (time: number, resolution: number) => Bucket {
  const duration = testFrameDurations.get(frame) ?? Number.NaN;
  if (frame === '1d') {
    let day: Bucket | undefined;
    let nextOpen = 0;
    // What trades in the daily break still belongs to the day before it.
    return time => {
      if (day && time >= day.start && time < nextOpen) return day;
      const { start, end } = globexBounds(time);
      nextOpen = globexStartAfterClose(end);
      day = { key: start, start, end };
      return day;
    };
  }
  if (duration === 0) {
    let count = 0;
    return (time, resolution) => ({
      key: Math.floor(count++ / tradesPerTickBar),
      start: time,
      end: time + Math.max(1, resolution),
    });
  }
  return time => {
    const start = Math.floor(time / duration) * duration;
    return { key: start, start, end: start + duration };
  };
}

/**
 * Rebuilds the bars of one unit. A bar counts as closed only once the first source bar of the next period is there, so
 * that nothing is known ahead of its time. `sameSlot` keeps earlier bars of each minute of the day, `cap` limits the
 * closed bars, `onClose` hears of each, and `profileOn` counts what was traded at which price.
 */
export function makeTracker(
  frame: string,
  sameSlot = false,
  cap = Number.POSITIVE_INFINITY,
  onClose?: (bar: TrackerBar) => void,
  profileOn = false,
  tickSize?: number,
): TestTracker {
  const bucketOf = bucketReader(frame);
  const closed: TrackerBar[] = [];
  const slots = new Map<number, TrackerBar[]>();
  const levels = new Map<number, ProfileLevel>();
  let current: TrackerBar | undefined;
  let currentKey = Number.NaN;
  let beforePrice: number | undefined;
  let slotReference: TrackerBar[] | undefined;

  const slotOf = (bar: TrackerBar) => slots.get(sessionClock(bar.time).minute) ?? [];

  function open({ o }: SourceBar, { key, start, end }: Bucket): TrackerBar {
    currentKey = key;
    current = { time: start, end, o, h: o, l: o, c: o, v: 0 };
    if (profileOn) {
      current.profile = { volume: 0, weighted: 0 };
      levels.clear();
    }
    return current;
  }

  function include(source: SourceBar, resolution: number): void {
    if (!current) return;
    const { h, l, c, v } = source;
    current.h = Math.max(current.h, h);
    current.l = Math.min(current.l, l);
    current.c = c;
    current.v = current.v !== undefined && Number.isFinite(v) ? current.v + v! : undefined;
    if (resolution === 0) {
      current.openCross ??= {};
      if (beforePrice !== undefined && beforePrice <= current.o && c > current.o) current.openCross.up = true;
      if (beforePrice !== undefined && beforePrice >= current.o && c < current.o)
        current.openCross.down = true;
    }
    if (current.profile) addToProfile(current.profile, resolution === 0 ? c : (h + l + c) / 3, v);
  }

  function addToProfile(profile: BarProfile, price: number, volume = 0): void {
    // The rounded price itself is worked out once a level: this runs for every trade.
    const place = tickSize ? Math.round(price / tickSize) : price;
    let level = levels.get(place);
    if (!level)
      levels.set(place, (level = { price: roundToTick(price, tickSize ?? 0), count: 0, volume: 0 }));
    level.count++;
    if (!profile.mode || level.count > profile.mode.count) profile.mode = level;
    if (!(volume > 0)) return;
    level.volume += volume;
    profile.volume += volume;
    profile.weighted += price * volume;
    if (!profile.poc || level.volume > profile.poc.volume) profile.poc = level;
  }

  function finish(): void {
    const bar = current;
    if (!bar) return;
    current = undefined;
    if (sameSlot) {
      slotReference = slotOf(bar);
      slots.set(sessionClock(bar.time).minute, [...slotReference, bar].slice(-slotSize));
    }
    closed.push(bar);
    if (closed.length > cap) closed.shift();
    onClose?.(bar);
  }

  return {
    closed,
    tickSize,
    get current() {
      return current;
    },
    get beforePrice() {
      return beforePrice;
    },
    get slotReference() {
      return slotReference;
    },
    get currentSlotReference() {
      return sameSlot && current ? slotOf(current) : undefined;
    },
    add(source, resolution, openingOnly = false) {
      beforePrice = current?.c ?? closed[closed.length - 1]?.c;
      const bucket = bucketOf(source.time, resolution);
      const hasClosed = current !== undefined && currentKey !== bucket.key;
      if (hasClosed) finish();
      const bar = current ?? open(source, bucket);
      if (openingOnly) {
        bar.h = Math.max(bar.h, source.o);
        bar.l = Math.min(bar.l, source.o);
        bar.c = source.o;
      } else include(source, resolution);
      bar.end = bucket.end;
      return hasClosed;
    },
    include,
    finish,
  };
}
