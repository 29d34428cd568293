/*
 * Keeps the audit of forecasts going from the chart's passes and shows it in the model analysis.
 * In the `readings` stage of a live chart the owner takes in the pass's forecast first, and the
 * analysis is updated after it, so that it can show the new state.
 */
import { createModelAudit } from '../../recognition/analysis/model-audit';
import { setupModelAnalysis } from '../../recognition/analysis/panel';
import { createForecastAudit } from '../../recognition/audit/audit';
import { createAuditStore } from '../../recognition/audit/store';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** Connects the forecast audit with the chart's passes, and the model analysis with both. */
export function wireModelAnalysis(panel: Panel): void {
  const { chart, journalChoices, chartRecognition, nqArchive, local, mode } = panel;
  if (mode.detached || !chart || !journalChoices || !chartRecognition || !nqArchive) return;
  // `analysis` is created further down, so `onChange` must not fire while the audit is still being
  // built.
  const log = createForecastAudit(createAuditStore(local), { onChange: () => analysis.update() });
  const owner = createModelAudit({
    audit: log,
    market: panel.displayMarket,
    feed: () => panel.selectedChartFeed,
    unitKey: chart.unitKey,
    version: mode.version ?? '361',
    journalForecast: market => panel.auditForecast?.(market),
    journalWeights: journalChoices.weights,
    // Passed as a function so that a later change of the settings is seen; the journal's weights
    // above are handed over directly.
    recognitionSettings: () => chartRecognition.settings,
    requestModelAudit: nqArchive.requestModelAudit,
  });
  const analysis = setupModelAnalysis($, local, owner);
  chart.hook('readings', ({ market, now, endTime, future }) => {
    if (endTime !== undefined || future) return;
    owner.updateModelAudit(market, now, panel.recognitionForecast?.());
    analysis.update();
  });
  // The page doesn't wait for the flush: `void` drops its result.
  panel.onPageHide('forecast audit', () => void log.flush());
}
