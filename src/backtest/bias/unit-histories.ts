import { aggregatedIndicatorHistory } from '../../market-time/candles/aggregation';
import { firstBarFrom } from '../../market-time/candles/bars';
import { rollingWindow } from '../../market-time/indicators/candle-metrics';
import { minute } from '../../market-time/time/clock';
import { indicatorFrames, rollingFrames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import type { TestTracker, TrackerBar } from '../types';

/** The trackers of a run, by unit. */
export type Trackers = ReadonlyMap<string, TestTracker>;

/** The 50 past windows that the journal reads, and the latest. */
const keptWindows = 51;
const spareMinutes = 250;
const week = indicatorFrames.find(({ key }) => key === 'week')!;

/** The backtest unit from which a unit of the journal is built. */
export function trackedUnit(key: string): string {
  if (key === 'week') return '1d';
  return rollingFrames.some(frame => frame.key === key) ? '1m' : key;
}

/** Rebuilds the closed bars of some of the journal's units, and keeps at least `leastMinutes` of the latest minutes. */
export function createUnitHistories(units: ReadonlySet<string>, leastMinutes: number) {
  // Windows that end a whole span apart follow each other: they make the history of one phase.
  const rolling = rollingFrames
    .filter(({ key }) => units.has(key))
    .map(({ key, minutes }) => ({ key, count: minutes!, phases: new Map<number, Bar[]>() }));
  const keptMinutes = Math.max(leastMinutes, ...rolling.map(({ count }) => count));
  let minutes: Bar[] = [];
  let firstMinute = Infinity;
  const dated = new Map<string, Bar[]>();
  let weeks: { lastDay?: Bar; bars: Bar[] } = { bars: [] };

  function addMinute(bar: TrackerBar): void {
    firstMinute = Math.min(firstMinute, bar.time);
    // A new list each time: the journal's readers remember what they found in one.
    minutes = minutes.concat(bar);
    if (minutes.length > keptMinutes + spareMinutes) minutes = minutes.slice(-keptMinutes);
    for (const { count, phases } of rolling) {
      const span = count * minute;
      if (minutes.at(-count)?.time !== bar.end - span) continue;
      const window = rollingWindow({ sessionMinutes: minutes }, count - 1, bar.time).bar!;
      const earlier = phases.get(bar.end % span) ?? [];
      phases.set(bar.end % span, [...earlier.slice(1 - keptWindows), { ...window, endTime: bar.end }]);
    }
  }

  /** The journal reads a bar's end from `endTime`, and would copy all 600 bars at each close to give them one. */
  function closedDated(key: string, { closed }: TestTracker): Bar[] {
    const known = dated.get(key) ?? [];
    const fresh = closed.slice(firstBarFrom(closed, (known.at(-1)?.time ?? -Infinity) + 1));
    if (!fresh.length) return known;
    const bars = known.concat(
      fresh.map(({ time, end, o, h, l, c, v }) => ({ time, endTime: end, o, h, l, c, v })),
    );
    dated.set(key, bars.slice(-closed.length));
    return dated.get(key)!;
  }

  function closedWeeks({ closed }: TestTracker, time: number): Bar[] {
    const lastDay = closed.at(-1);
    if (weeks.lastDay !== lastDay)
      weeks = { lastDay, bars: aggregatedIndicatorHistory(week, undefined, { closed: [...closed] }, time) };
    return weeks.bars;
  }

  /** The window that ends at the current minute is the journal's forming one, and left out like the running week. */
  function closedFor(states: Trackers, key: string, time: number): readonly Bar[] {
    if (!units.has(key)) return [];
    if (key === 'week') return closedWeeks(states.get('1d')!, time);
    const unit = rolling.find(one => one.key === key);
    if (!unit) return closedDated(key, states.get(key)!);
    const span = unit.count * minute;
    const start = Math.floor(time / minute) * minute - span;
    const windows = (firstMinute <= start && unit.phases.get(start % span)) || [];
    return (windows.at(-1)?.endTime ?? start) > start ? windows.slice(0, -1) : windows;
  }

  return { addMinute, closedFor, minutes: () => minutes, needsMinutes: keptMinutes > 0 };
}
