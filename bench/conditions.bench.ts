/*
 * Measures what alerts and technical order rules cost when a trade arrives and when a candle
 * closes. Each group builds its own generated market and calls the same observers again and again
 * at a fixed time. Between calls nothing changes unless the benchmark itself touches a series, and
 * a closing is played by raising that series' revision.
 */
import { bench, describe } from 'vitest';
import { displayChartSeries } from '../src/chart/series/displayed-series';
import { technicalRiskSource, withLevels } from '../src/chart/series/unit-source';
import { createBarSeries, createLiveState } from '../src/feeds/market-state';
import { randomBars } from '../src/market-time/candles/random-bars.fixture';
import { frames, indicatorFrames } from '../src/market-time/time/frames';
import type { Bar } from '../src/market-time/types';
import type { AlertChoices } from '../src/tables-alerts/alerts/alert-choices';
import { alertFrames } from '../src/tables-alerts/alerts/alert-journal';
import { unitAlertSignals } from '../src/tables-alerts/alerts/unit-alert-catalogue';
import { createUnitIndicatorObserver } from '../src/tables-alerts/alerts/unit-indicator-alerts';
import { alertConditionTypes } from '../src/tables-alerts/conditions/catalog';
import { createCompositeAlertEvaluator } from '../src/tables-alerts/conditions/observer';
import type { AlertCondition, ObservedRule } from '../src/tables-alerts/conditions/types';
import { technicalRiskConditions } from '../src/trading/risk/technical/conditions';
import { technicalModel } from '../src/trading/risk/technical/model';

const options = { time: 200, warmupTime: 50 };
const minute = 60_000;

/** A live market with its history loaded, and the time of its next trade. */
function market() {
  const state = createLiveState('zirivez');
  state.contract = { id: 'MNQ', name: 'MNQH5', tickSize: 0.25, tickValue: 0.5 };
  const end = Date.UTC(2025, 2, 12, 15, 30);
  // A unit without minutes is given candles of 15 seconds.
  for (const { key, minutes = 0.25 } of frames) {
    // The last candle ends exactly at the end: 420 candles of a minute run from 08:30 to 15:29, by
    // their starts. All are closed, and now is one second later.
    const ending = (bars: Bar[]) =>
      bars.map((bar, i) => ({ ...bar, time: end - (bars.length - i) * minutes * minute }));
    const series = { ...createBarSeries(), closed: ending(randomBars(420)) };
    if (key === '1m') series.sessionMinutes = ending(randomBars(4500));
    state.series.set(key, series);
  }
  return { state, now: end + 1000 };
}

describe('one trade, no candle closed', () => {
  const { state, now } = market();
  const slow = ['1m', '5m', '15m', '1h'];
  // The number picks both the type and the unit in turn, so neighbouring conditions differ: number
  // 5 takes the sixth type, if there are that many, on 5m.
  const condition = (i: number): AlertCondition => {
    const { key: type } = alertConditionTypes[i % alertConditionTypes.length];
    return { join: 'and', type, frame: slow[i % slow.length], direction: 1, length: 20, threshold: 1 };
  };
  for (const count of [0, 20, 100]) {
    // Rule 0 takes the conditions 0 to 2, rule 1 those from 3 to 5, and so on, which makes 300
    // conditions for 100 rules.
    const rules = Array.from(
      { length: count },
      (_, i): ObservedRule => ({
        enabled: true,
        mode: 'both',
        conditions: [condition(3 * i), condition(3 * i + 1), condition(3 * i + 2)],
      }),
    );
    // The evaluator is built outside the benchmark, so what it keeps from one trade to the next
    // stays, as it would in a running market.
    const observe = createCompositeAlertEvaluator(() => 'alert');
    bench(`${count} composite rules of 3 conditions`, () => observe(state, rules, now), options);
  }

  for (const [name, units, signals] of [
    ['no signal', 0, 0],
    ['10 signals of 5 units', 5, 10],
    ['all signals of all units', alertFrames.length, unitAlertSignals.length],
  ] as const) {
    const observe = unitObserver(units, signals);
    bench(`${name}`, () => observe(state, now), options);
  }
});

describe('one candle of a minute closes', () => {
  const { state, now } = market();
  // This is the market's own list, not a copy: what the benchmark pushes is what the observer
  // reads.
  const { closed } = state.series.get('1m')!;
  const observe = unitObserver(alertFrames.length, unitAlertSignals.length);
  const news = randomBars(420, { seed: 2 });
  let count = 0;
  bench(
    'all signals of all units',
    () => {
      // The new candle starts only 1 ms after the last one, so the times keep rising but stay
      // close to now, which does not move.
      closed.push({ ...news[count++ % 420], time: closed[closed.length - 1].time + 1 });
      closed.shift();
      // The list remains the same object with the same length, so the revision has to tell that
      // its content is new. It is raised before the observer looks.
      state.series.get('1m')!.revision++;
      observe(state, now);
    },
    options,
  );
});

function unitObserver(units: number, signals: number) {
  const chosen = Object.fromEntries(unitAlertSignals.slice(0, signals).map(({ id }) => [id, true]));
  // The last units are taken. For none, slice(-0) would give the whole list, so the length is used
  // instead, and slicing from there gives an empty one.
  const choices: AlertChoices = Object.fromEntries(
    alertFrames.slice(-units || alertFrames.length).map(({ label }) => [label, units ? chosen : {}]),
  );
  return createUnitIndicatorObserver({
    frames: alertFrames,
    choices: () => choices,
    // Rolling units take their source from the technical risk code; the others take the displayed
    // series with its levels added, or pass on its absence.
    source(state, { key, rolling }, time) {
      if (rolling) return technicalRiskSource(state, key, time);
      const series = displayChartSeries(state, key, time);
      return series && withLevels(state, key, series, time);
    },
    // Signals go nowhere, so the times hold the finding of an alert and not its delivery.
    emit: () => undefined,
    end: () => {},
  });
}

describe('technical order rules, none of them met', () => {
  const { state, now } = market();
  // The model is built once for each unit and shared by all its conditions, so a call on one unit
  // pays for one model however many tests follow.
  const ask = (units: readonly { key: string }[], count: number) => {
    for (const { key } of units) {
      const model = technicalModel(technicalRiskSource(state, key, now), 21_000);
      for (const { test } of technicalRiskConditions.slice(-count)) test(model);
    }
  };
  const all = technicalRiskConditions.length;
  bench('5 conditions on one unit', () => ask([{ key: '5m' }], 5), options);
  bench('all conditions on one unit', () => ask([{ key: '5m' }], all), options);
  bench('all conditions on all units', () => ask(indicatorFrames, all), options);
  bench(
    'all conditions on one unit whose candle has just closed',
    () => {
      // No candle is added here; the raised revision alone stands for the closing, so the next
      // model cannot pass for one of the same revision.
      state.series.get('5m')!.revision++;
      ask([{ key: '5m' }], all);
    },
    options,
  );
});
