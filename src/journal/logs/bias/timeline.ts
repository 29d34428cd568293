import type { BiasLogEntry, BiasReading, LogUnit, ReadUnitBias } from '../types';
import { createReasonKeeper } from './kept-reasons';
import { biasCaption } from './texts';

/** The biases of the units of one market, one after the other. */
export interface BiasTimeline {
  /** Reads the units at a time; a time before the last one forgets everything. True when the list has changed. */
  record(units: readonly LogUnit[], time: number, read: ReadUnitBias): boolean;
  /** The market can't be read now: what lasted ends where it was last seen. True when the list has changed. */
  pause(): boolean;
  /** The entries of a unit, or of "all": the open ones, then the closed ones, each from the newest on. */
  list(key: string): readonly BiasLogEntry[];
}

/** One unit: its open entry, and the closed ones from the newest on. */
interface Lane {
  active?: BiasLogEntry;
  history: BiasLogEntry[];
  lastSeen: number;
  keepReasons: ReturnType<typeof createReasonKeeper>;
}

const newestFirst = (a: BiasLogEntry, b: BiasLogEntry) => b.start - a.start || b.id - a.id;

/** An empty timeline. A unit keeps the newest `limit` closed entries, and a list shows no more. */
export function createBiasTimeline(limit = 150): BiasTimeline {
  const lanes = new Map<string, Lane>();
  let lastTime = Number.NEGATIVE_INFINITY;
  let count = 0;

  function close(lane: Lane, end: number, interrupted: boolean): void {
    const { active, history } = lane;
    if (!active) return;
    Object.assign(active, { end, interrupted, forming: undefined });
    lane.active = undefined;
    history.unshift(active);
    history.length = Math.min(history.length, limit);
  }

  /** Takes a reading of a unit; true when that begins an entry. */
  function follow({ key, label }: LogUnit, reading: BiasReading, time: number): boolean {
    const { direction, strength, forming } = reading;
    let lane = lanes.get(key);
    if (!lane) lanes.set(key, (lane = { history: [], lastSeen: time, keepReasons: createReasonKeeper() }));
    lane.lastSeen = time;
    const bias = biasCaption(direction, strength);
    if (lane.active?.bias === bias) {
      lane.active.forming = forming;
      return false;
    }
    close(lane, time, false);
    const reasons = lane.keepReasons(reading.reasons() ?? []);
    lane.active = { id: ++count, key, label, bias, direction, start: time, reasons, forming };
    return true;
  }

  function interrupt(lane: Lane | undefined): boolean {
    if (!lane?.active) return false;
    close(lane, lane.lastSeen, true);
    return true;
  }

  return {
    record(units, time, read) {
      if (!Number.isFinite(time)) return false;
      let changed = time < lastTime;
      if (changed) lanes.clear();
      lastTime = time;
      for (const unit of units) {
        const reading = read(unit.key);
        const hasChanged = reading ? follow(unit, reading, time) : interrupt(lanes.get(unit.key));
        changed ||= hasChanged;
      }
      return changed;
    },
    pause: () => [...lanes.values()].filter(interrupt).length > 0,
    list(key) {
      const found = [...lanes].filter(([unit]) => key === 'all' || key === unit).map(([, lane]) => lane);
      const open = found.flatMap(({ active }) => active ?? []).sort(newestFirst);
      const closed = found.flatMap(({ history }) => history).sort(newestFirst);
      return [...open, ...closed.slice(0, limit)];
    },
  };
}
