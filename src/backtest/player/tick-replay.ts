import { clamp } from '../../shell/values/clamp';
import type { HistoryBars, TrackerBar } from '../types';
import { type Candles, candlesBetween, emptyCandle, extend, groupCandles, windowSize } from './candles';
import { countUpTo, countWhile } from './search';

/** The chart as it stood at one trade: the last of its bars is still forming. */
export interface TickSnapshot {
  bars: TrackerBar[];
  index: number;
  time?: number;
  group: number;
  total: number;
}

/** Trades, and their candles at any of them. */
export interface TickReplay {
  ticks: HistoryBars;
  bars: Candles;
  /** The last trade at or before a time, else the first. */
  atTime(time: number): number;
  snapshot(index: number, limit?: number): TickSnapshot;
}

/** Market time that follows the wall clock. */
export interface TickReplayClock {
  advance(): { index: number; time: number; done: boolean };
  setSpeed(value: number): void;
}

/** Groups trades for a replay in a unit. */
export async function prepareTickReplay(
  ticks: HistoryBars,
  frame: string,
  signal?: AbortSignal,
): Promise<TickReplay> {
  const bars = await groupCandles(ticks, frame, 'ticks', signal);
  const total = ticks.length;
  let forming: { group: number; next: number; bar: TrackerBar } | undefined;

  function snapshot(wanted: number, limit = windowSize): TickSnapshot {
    if (!total) return { bars: [], index: -1, group: -1, total };
    const index = clamp(wanted, 0, total - 1);
    const group = countWhile(bars.length, place => bars.firstRow(place) <= index) - 1;
    if (forming?.group !== group || forming.next > index + 1) {
      const next = bars.firstRow(group);
      forming = { group, next, bar: emptyCandle(bars.at(group).time, ticks.at(next)!) };
    }
    for (; forming.next <= index; forming.next++) {
      const tick = ticks.at(forming.next)!;
      extend(forming.bar, tick, tick.time + 1);
    }
    const shown = [...candlesBetween(bars, group - limit + 1, group), { ...forming.bar }];
    return { bars: shown, index, time: ticks.at(index)!.time, group, total };
  }

  return { ticks, bars, snapshot, atTime: time => Math.max(0, countUpTo(ticks, time) - 1) };
}

const validSpeed = (value: number) => clamp(Number(value) || 1, 1, 100);

/** Starts market time at a trade or at a time; it runs to the last trade, or to a later end. */
export function createTickReplayClock(
  replay: Pick<TickReplay, 'ticks' | 'atTime'>,
  index = 0,
  speed = 1,
  clock = () => performance.now(),
  range: { startTime?: number; endTime?: number } = {},
): TickReplayClock {
  const { ticks } = replay;
  const end = Math.max(ticks.at(ticks.length - 1)?.time ?? 0, range.endTime ?? 0);
  const state = { index, time: range.startTime ?? ticks.at(index)?.time ?? 0, wall: clock() };
  let pace = validSpeed(speed);

  function advance() {
    const wall = clock();
    state.time = Math.min(end, state.time + Math.max(0, wall - state.wall) * pace);
    state.wall = wall;
    state.index = Math.max(state.index, replay.atTime(state.time));
    return { index: state.index, time: state.time, done: state.time >= end };
  }

  return {
    advance,
    setSpeed(value) {
      advance();
      pace = validSpeed(value);
    },
  };
}
