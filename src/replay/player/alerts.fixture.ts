/*
 * Assembles the alert machinery around logs that need no page. One builder gives an observer for
 * composite rules and unit signals, the other a sink with the price check that an advance calls.
 * Each call creates its own log, and what it returns writes to that log through the state it is
 * handed.
 */
import { technicalRiskSource } from '../../chart/series/unit-source';
import type { AlertEntry } from '../../feeds/alert-records';
import { checkAverageCrossings } from '../../feeds/price-alerts';
import type { AlertSink } from '../../feeds/types';
import { frames } from '../../market-time/time/frames';
import { createAlertLog } from '../../tables-alerts/alerts/alert-log';
import type { AlertLogView } from '../../tables-alerts/alerts/alert-log-view';
import { createAlertProducers } from '../../tables-alerts/alerts/alert-producers';
import { createUnitIndicatorObserver } from '../../tables-alerts/alerts/unit-indicator-alerts';
import { createCompositeAlertEvaluator } from '../../tables-alerts/conditions/observer';
import type { CompositeAlertRule } from '../../tables-alerts/conditions/types';
import type { ReplayObserver } from '../types';
import type { PriceRoad } from './market-bar';

/**
 * The view is an empty object, so a path of the log that calls one of its methods would throw.
 */
const logOf = (notify = () => true) =>
  createAlertLog({
    detached: false,
    replay: () => undefined,
    view: {} as AlertLogView,
    notify,
    pinnedRuleIds: () => [],
    ruleIds: () => new Set(),
  });

/** The trader's own rules and the chosen signals of the units, as the panel watches them. */
export function ownAlerts(rules: readonly CompositeAlertRule[], signals: readonly string[]): ReplayObserver {
  // Rules and units share this log, so both end their alerts through the same
  // `closeRecordedAlert`.
  const log = logOf();
  const observeRules = createCompositeAlertEvaluator<CompositeAlertRule, AlertEntry>(
    (state, { id, name }, time) => log.recordAlert(state, '', name, '', time, '', { ruleId: id }),
    log.closeRecordedAlert,
  );
  // Signals a and b become { a: true, b: true }; the next line gives this one object to every
  // frame label.
  const chosen = Object.fromEntries(signals.map(id => [id, true]));
  const choices = Object.fromEntries(frames.map(({ label }) => [label, chosen]));
  const observeUnits = createUnitIndicatorObserver({
    frames: frames.filter(({ minutes }) => minutes! >= 1),
    choices: () => choices,
    source: (state, { key }, time) => technicalRiskSource(state, key, time),
    emit: (state, { label }, { id }, _reading, _bar, time) => log.recordAlert(state, label, id, '', time),
    end: log.closeRecordedAlert,
  });
  // `prime` is set when an advance catches up after its fast part; otherwise it is passed on as
  // undefined.
  return {
    rules: (state, time, { prime }) => observeRules(state, rules, time, prime),
    signals: (state, time, { prime }) => observeUnits(state, time, prime),
  };
}

/** The panel's own alerts without a page; `notify` hears what would be delivered. */
export function loggedAlerts(notify?: () => boolean): PriceRoad {
  const log = logOf(notify);
  const producers = createAlertProducers(log);
  const alerts: AlertSink = {
    record: log.recordAlert,
    closedBar: producers.logClosedBarSignals,
    indicators: (state, series, scope, time) => producers.logIndicatorAlerts(state, series, scope, 1.5, time),
    fibonacci: producers.trackFibonacciCrossings,
    // Does nothing: composite rules are looked at through the observer of `ownAlerts`, not through
    // this sink.
    observeRules() {},
    isEnabled: () => true,
  };
  return {
    alerts,
    // `state.last` must exist and still hold the preceding price. Were it replaced first, the new
    // price would be compared with itself and no crossing could show.
    updateLast: (state, price, time) => checkAverageCrossings(alerts, state, state.last!.price, price, time),
  };
}
