/*
 * Links two observers to the alert log: one for the trader's composite rules, one for the signals
 * chosen per unit. Both write an entry when something turns true and share one way of closing it.
 * The functions left on the panel are what the feeds reach through panel.alerts.observeRules.
 */
import { displayChartSeries } from '../../chart/series/displayed-series';
import { technicalRiskSource, withLevels } from '../../chart/series/unit-source';
import type { AlertEntry } from '../../feeds/alert-records';
import type { MarketState } from '../../feeds/types';
import { frames } from '../../market-time/time/frames';
import type { Frame } from '../../market-time/types';
import { number } from '../../shell/formats';
import { guard } from '../../shell/guard';
import { alertFrames, compositeAlertType } from '../../tables-alerts/alerts/alert-journal';
import { createUnitIndicatorObserver } from '../../tables-alerts/alerts/unit-indicator-alerts';
import { conditionIndicators } from '../../tables-alerts/conditions/catalog';
import { setupCompositeAlerts } from '../../tables-alerts/conditions/composite-alerts';
import type { Panel } from '../panel';

/** Watches the trader's own alerts and the chosen signals of the units, and writes into the alert log. */
export function wireConditions(panel: Panel): void {
  const { alertLog: log, alertSelection: selection } = panel;
  // Both come from wireAlerts, which has to run first. Without them nothing is set on the panel,
  // and callers that use optional calls simply skip the observation.
  if (!log || !selection) return;

  // An alert that began by the clock may end on a late trade, which is dated before it.
  const end = (state: MarketState, entry: AlertEntry, time: number) =>
    log.closeRecordedAlert(state, entry, Math.max(time, entry.time));

  // The entry returned by onAlert is the one that onEnd closes later. A condition whose frame
  // matches no known unit adds no label, and repeated ones merge: 5m, 1h, 5m gives "5 min" and "1
  // h".
  const composite = setupCompositeAlerts<AlertEntry>(panel.local, {
    activeStates: () => [panel.market, panel.replayMarket].filter(state => state !== undefined),
    onAlert(state, { id, name, conditions }, time, direction, _changed, kind) {
      const units = conditions.flatMap(({ frame }) => frames.find(({ key }) => key === frame)?.label ?? []);
      return log.recordAlert(state, 'Personnalisée', name, 'Conditions remplies', time, compositeAlertType, {
        direction,
        kind,
        ruleId: id,
        frames: [...new Set(units)],
        indicators: [...new Set(conditions.flatMap(conditionIndicators))],
      });
    },
    onEnd: end,
    onRulesChanged: log.refreshPinnedAlerts,
  });
  // wireAlerts reads this through callbacks at the time of use, so it may be set after the log was
  // built; until then the log gets no rule ids.
  panel.compositeAlerts = composite;

  const observeUnits = createUnitIndicatorObserver({
    frames: alertFrames,
    choices: selection.choices,
    source: unitSource,
    // An empty value is left out together with its separator. Only the sign of the direction
    // counts, and a missing one is neutral.
    emit(state, { label }, signal, { value, direction = 0 }, bar, time) {
      const text = [`Clôture ${number(bar.c)}`, ...(value ? [value] : [])].join(' · ');
      return log.recordAlert(state, label, signal.label, text, time, signal.id, {
        indicator: signal.indicator,
        direction: direction > 0 ? 'bull' : direction < 0 ? 'bear' : 'neutral',
      });
    },
    end,
  });

  panel.observeUnitSignals = observeUnits;
  // Rules and units are guarded separately, to keep an error in the first from costing the second
  // its turn.
  panel.observeAlertRules = (state, time, prime) => {
    guard('composite alerts', () => composite.observe(state, time, prime));
    guard('unit alerts', () => observeUnits(state, time, prime));
  };
}

/**
 * Rolling units have a source of their own. For the others, a missing series is returned as it is,
 * before any levels are added.
 */
function unitSource(state: MarketState, { key, rolling }: Frame, time: number) {
  if (rolling) return technicalRiskSource(state, key, time);
  const series = displayChartSeries(state, key, time);
  return series && withLevels(state, key, series, time);
}
