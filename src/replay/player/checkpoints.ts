import type { AlertEntry } from '../../feeds/alert-records';
import type { LiveSeries } from '../../feeds/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import { globexBounds, hour, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { copyMemories, restoreMemories } from '../../tables-alerts/conditions/market-memory';
import { candlesOf } from '../data/contexts';
import { secondFrame } from '../data/frames';
import type { ReplayMarket } from '../types';
import {
  activeUnits,
  createReplaySeries,
  indicatorCandles,
  type ReplayUnit,
  warmReplayIndicators,
} from './candles';

const spacing = 5 * minute;
/** Checkpoints that keep their alerts; of the older ones one an hour stays, with its candles only. */
const recentCount = 100;

/** What the alerts of a market remember from one bar to the next. */
interface AlertMemory
  extends Pick<
    ReplayMarket,
    'alerts' | 'alertTotal' | 'fibTrade' | 'rollingAlertSamples' | 'aggregateDayAlerts'
  > {
  /** Oldest first. */
  pinned: AlertEntry[];
  units: Pick<LiveSeries, 'alerts' | 'logSignals' | 'perfectSmaLabel'>[];
  /** Of the rules and signals that are watched, with the alerts that they will end. */
  watchers: ReturnType<typeof copyMemories>;
}

/**
 * The market as it stood before one bar, so that a jump back need not run all bars again. Closed candles never change:
 * they are taken from the state that is left.
 */
export interface Checkpoint extends Pick<ReplayMarket, 'revealed' | 'last'> {
  /** Of the bar that comes next. */
  time: number;
  /** Up to when candles had been closed and alerts raised. */
  clock: number;
  units: { current?: Bar; lastClosed: number }[];
  memory?: AlertMemory;
}

/** Whether a checkpoint is taken before the bar at this time. */
export function isCheckpointDue(kept: readonly Checkpoint[], time: number, fast: boolean): boolean {
  const step = fast ? hour : spacing;
  return Math.floor(time / step) > Math.floor((kept.at(-1)?.time ?? -Infinity) / step);
}

function rememberAlerts(
  state: ReplayMarket,
  units: readonly ReplayUnit[],
  ruleIds: Iterable<string>,
): AlertMemory {
  const { alerts, alertTotal, fibTrade, rollingAlertSamples, aggregateDayAlerts } = state;
  return {
    ...structuredClone({ fibTrade, rollingAlertSamples, aggregateDayAlerts }),
    alerts: [...alerts],
    alertTotal,
    pinned: [...ruleIds]
      .flatMap(id => state.conditionalAlerts.read([id]).reverse())
      .sort((a, b) => a.time - b.time),
    units: units.map(({ series: { alerts: marks, logSignals, perfectSmaLabel } }) => ({
      alerts: marks,
      logSignals,
      perfectSmaLabel,
    })),
    watchers: copyMemories(state),
  };
}

/** Notes the market before the bar at `time`; with the composite rules' ids also its alerts. */
export function keepCheckpoint(
  kept: Checkpoint[],
  state: ReplayMarket,
  units: readonly ReplayUnit[],
  time: number,
  ruleIds?: Iterable<string>,
): void {
  const { revealed, last } = state;
  kept.push({
    revealed,
    last,
    time,
    clock: Math.max(state.replayTime, last?.time ?? 0),
    units: units.map(({ series: { current, closed } }) => ({
      current: current && { ...current },
      lastClosed: closed.at(-1)?.time ?? -Infinity,
    })),
    memory: ruleIds && rememberAlerts(state, units, ruleIds),
  });
  const aged = kept.length - 1 - recentCount;
  if (aged < 0) return;
  kept[aged].memory = undefined;
  if (aged && Math.floor(kept[aged].time / hour) === Math.floor(kept[aged - 1].time / hour))
    kept.splice(aged, 1);
}

/**
 * Where a rebuild of `count` bars begins: the last checkpoint up to there when it has its alerts, else the last one
 * from which the alerts after `alertsFrom` can be raised again.
 */
export function checkpointFor(
  kept: readonly Checkpoint[],
  { count, now }: { count: number; now: number },
  alertsFrom: number,
): Checkpoint | undefined {
  const earlier = kept.filter(({ revealed, clock }) => revealed <= count && clock <= now);
  return earlier.at(-1)?.memory ? earlier.at(-1) : earlier.findLast(({ time }) => time <= alertsFrom);
}

/** A long replay has dropped its old second candles: they are made again from the bars. */
function secondsBefore({ replayData }: ReplayMarket, { frame, grid }: ReplayUnit, revealed: number): Bar[] {
  const from = Math.max(0, revealed - (indicatorCandles + 2) * frame.size!);
  const bars = replayData.bars.slice(from, revealed);
  if (from) return candlesOf(bars, grid).slice(1);
  return [...grid.history, ...candlesOf(grid.current ? [grid.current, ...bars] : bars, grid)];
}

function closedAt(state: ReplayMarket, unit: ReplayUnit, revealed: number, lastClosed: number): Bar[] {
  function upTo(candles: Bar[]): Bar[] {
    const count = firstBarFrom(candles, lastClosed + 1);
    if (unit.frame !== secondFrame) return candles.slice(0, count);
    // Too many to copy, and the state that held them is gone.
    candles.length = count;
    return candles;
  }
  const held = upTo(unit.series.closed);
  const mayLack = state.long && unit.frame.unit === 1 && held.length < indicatorCandles;
  return mayLack ? upTo(secondsBefore(state, unit, revealed)) : held;
}

function restoreAlerts(
  state: ReplayMarket,
  { pinned, alerts, units, watchers, ...rest }: AlertMemory,
  time: number,
): void {
  // That an alert has ended since is not known yet. Whoever raised it will end this very entry.
  for (const entry of [...pinned, ...alerts]) if (entry.endTime! > time) entry.endTime = undefined;
  Object.assign(state, structuredClone(rest), { alerts: [...alerts] });
  for (const entry of pinned) state.conditionalAlerts.add(entry);
  restoreMemories(state, watchers);
  activeUnits(state).forEach(({ series }, index) => {
    Object.assign(series, units[index]);
  });
}

/** Brings a state at its start to a checkpoint of the state that it replaces. */
export function restoreCheckpoint(state: ReplayMarket, replaced: ReplayMarket, checkpoint: Checkpoint): void {
  const { replayData: data } = state;
  const { time, clock, units, memory, ...place } = checkpoint;
  activeUnits(replaced).forEach((unit, index) => {
    const { lastClosed, current } = units[index];
    const closed = closedAt(state, unit, place.revealed, lastClosed);
    state.series.set(unit.frame.key, createReplaySeries(data, unit.frame, closed, current));
  });
  Object.assign(state, place, { replayTime: clock, replayHasData: place.revealed > 0 });
  const dayStart = firstBarFrom(data.bars, globexBounds(place.last?.time ?? time).start);
  for (const { c, v = 0, time: at } of data.bars.slice(dayStart, place.revealed))
    state.sessionVolume.add(c, v, at);
  warmReplayIndicators(state);
  if (memory) restoreAlerts(state, memory, clock);
}
