import { checkAverageCrossings } from '../../feeds/price-alerts';
import type { AlertSink } from '../../feeds/types';
import { createAlertLog } from '../../tables-alerts/alerts/alert-log';
import type { AlertLogView } from '../../tables-alerts/alerts/alert-log-view';
import { createAlertProducers } from '../../tables-alerts/alerts/alert-producers';
import type { PriceRoad } from './market-bar';

/** The panel's own alerts without a page; `notify` hears what would be delivered. */
export function loggedAlerts(notify = () => true): PriceRoad {
  const log = createAlertLog({
    detached: false,
    replay: () => undefined,
    view: {} as AlertLogView,
    notify,
    pinnedRuleIds: () => [],
    ruleIds: () => new Set(),
  });
  const producers = createAlertProducers(log);
  const alerts: AlertSink = {
    record: log.recordAlert,
    closedBar: producers.logClosedBarSignals,
    indicators: (state, series, scope, time) => producers.logIndicatorAlerts(state, series, scope, 1.5, time),
    fibonacci: producers.trackFibonacciCrossings,
    observeRules() {},
    isEnabled: () => true,
  };
  return {
    alerts,
    updateLast: (state, price, time) => checkAverageCrossings(alerts, state, state.last!.price, price, time),
  };
}
