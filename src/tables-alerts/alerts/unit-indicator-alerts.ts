import type { AlertEntry } from '../../feeds/alert-records';
import type { MarketState } from '../../feeds/types';
import type { Bar, Frame } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { createMarketMemory } from '../conditions/market-memory';
import type { ConditionUnit } from '../conditions/types';
import { type AlertChoices, isAlertChosen } from './alert-choices';
import { type UnitAlertSignal, unitAlertSignals } from './unit-alert-catalogue';
import { type UnitAlertReading, unitIndicatorResult } from './unit-alert-rules';

/** What the signals of the units need. */
export interface UnitObserverContext {
  /** The units to watch, in order. */
  frames: readonly Frame[];
  /** The trader's choice of alerts: a new record after each change. */
  choices(): AlertChoices;
  /** The bars of a unit at a time. */
  source(state: MarketState, unit: Frame, time: number): ConditionUnit | undefined;
  /** Records the alert of a signal that `bar` has raised. */
  emit(
    state: MarketState,
    unit: Frame,
    signal: UnitAlertSignal,
    reading: UnitAlertReading,
    bar: Bar,
    time: number,
  ): AlertEntry | undefined;
  /** Ends the alert of a state that no longer holds. */
  end(state: MarketState, entry: AlertEntry, time: number): void;
}

interface WatchedUnit {
  unit: Frame;
  signals: readonly UnitAlertSignal[];
}

/** How a unit was read last. */
interface UnitMemory {
  signals: readonly UnitAlertSignal[];
  bar: Pick<Bar, 'time' | 'endTime' | 'c'>;
  count: number;
  values: Map<UnitAlertSignal, UnitAlertReading>;
  /** Alerts of the states that hold. */
  active: Map<UnitAlertSignal, AlertEntry>;
}

/** When the units of a market were read last: the minute and the state of the bars. */
interface Look {
  watched: readonly WatchedUnit[];
  minute?: number;
  revision?: number;
}

/** A sliding window stands still while nobody trades: by the clock alone, past hours would alert each minute. */
function readTime(state: MarketState, { rolling }: Frame, time: number): number {
  const traded = state.replayTime === undefined && rolling ? (state.last ?? state.historyQuote) : undefined;
  return traded ? Math.min(time, traded.time) : time;
}

/**
 * Reads the chosen signals of each unit whenever one of its bars has closed, and records an alert when one starts.
 * `prime` only notes how they stand.
 */
export function createUnitIndicatorObserver(context: UnitObserverContext) {
  const unitsOf = createMarketMemory<string, UnitMemory>();
  // Nothing of a finished replay stays in memory.
  const looks = new WeakMap<MarketState, Look>();
  let choices: AlertChoices | undefined;
  let watched: WatchedUnit[] = [];

  /** The units with a chosen signal: looking all choices up at each trade would cost more than the signals. */
  function watchedUnits(): WatchedUnit[] {
    const now = context.choices();
    if (now !== choices) {
      choices = now;
      watched = context.frames
        .map(unit => ({
          unit,
          signals: unitAlertSignals.filter(({ id }) => isAlertChosen(now, unit.label, id)),
        }))
        .filter(({ signals }) => signals.length);
    }
    return watched;
  }

  function readUnit(
    state: MarketState,
    { unit, signals }: WatchedUnit,
    units: Map<string, UnitMemory>,
    time: number,
    prime: boolean,
  ): void {
    const source = context.source(state, unit, readTime(state, unit, time));
    const bar = source?.closed.at(-1);
    if (!source || !bar) return;
    const before = units.get(unit.key);
    // A late trade or a wrong clock asks for an earlier minute, whose sliding windows have had their turn.
    if (before && bar.time < before.bar.time && unit.key !== 'tick') return;
    const count = source.closed.length;
    const isSameBar = bar.time === before?.bar.time && bar.endTime === before.bar.endTime;
    if (isSameBar && before.signals === signals && bar.c === before.bar.c && count === before.count) return;

    const { time: start, endTime, c } = bar;
    const active = new Map([...(before?.active ?? [])].filter(([signal]) => signals.includes(signal)));
    const memory: UnitMemory = {
      signals,
      bar: { time: start, endTime, c },
      count,
      values: new Map(),
      active,
    };
    units.set(unit.key, memory);
    for (const signal of signals) {
      const reading = guard(signal.id, () => unitIndicatorResult(signal.rule, source)) ?? {};
      memory.values.set(signal, reading);
      if (prime || isSameBar) continue;
      const entry = active.get(signal);
      if (entry && !signal.event && reading.matched === false) {
        context.end(state, entry, time);
        active.delete(signal);
      }
      const last = before?.values.get(signal);
      if (!last || !reading.matched || (!signal.event && last.matched)) continue;
      const started = context.emit(state, unit, signal, reading, bar, time);
      if (started && !signal.event) active.set(signal, started);
    }
  }

  return function observe(state: MarketState, time: number, prime = false): void {
    const now = watchedUnits();
    const units = unitsOf(state);
    let last = looks.get(state);
    if (last?.watched !== now) {
      // A unit without signals is forgotten, with the alerts that it had open.
      for (const key of units.keys()) if (!now.some(({ unit }) => unit.key === key)) units.delete(key);
      looks.set(state, (last = { watched: now }));
    }
    if (!now.length) return;
    // No bar closes in any unit, the sliding ones included, before one of these changes.
    const minute = Math.floor(time / 60_000);
    let revision = 0;
    for (const series of state.series.values()) revision += series.revision;
    if (last.minute === minute && last.revision === revision) return;
    Object.assign(last, { minute, revision });
    for (const unit of now)
      guard(`alerts of ${unit.unit.key}`, () => readUnit(state, unit, units, time, prime));
  };
}
