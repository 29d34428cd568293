/*
 * Turns the forecasts on hand and the current choices into the numbers the analysis displays. The
 * chosen group narrows the records, sorting and the limit pick the evaluated rows, and those rows
 * feed both the statistics and the error band. No state is kept here: the caller hands the former
 * measures back in, so that unchanged statistics can be reused.
 */
import { empiricalErrorBand } from '../audit/errors/band';
import { filterCompletedRecords } from '../audit/errors/completed';
import { errorMetrics } from '../audit/errors/metrics';
import { forecastStability, rollingErrorSeries } from '../audit/errors/windows';
import type { CompletedRecord } from '../audit/types';
import { areSame } from '../closed-minutes';
import type { AnalysisChoices } from './choices';
import { chooseGroup, modelAnalysisGroupKey } from './groups';
import type { AnalysisInput } from './types';

function measure(records: CompletedRecord[], window: number, asOf: number) {
  return {
    records,
    metrics: errorMetrics(records, { asOf }),
    stability: forecastStability(records, { window, asOf }),
    series: rollingErrorSeries(records, window, { asOf }),
  };
}

/** The statistics of the evaluated forecasts. */
export type Measures = ReturnType<typeof measure>;

/** The figures of the chosen group. Its statistics are those of the view before, unless other forecasts are evaluated. */
export function analysisView(input: AnalysisInput, choices: AnalysisChoices, before?: Measures) {
  const { asOf, currentForecast, archiveAudit } = input;
  const { groups, chosen } = chooseGroup(input.records, currentForecast, choices.group);
  const selected = input.records
    .filter(record => modelAnalysisGroupKey(record) === chosen?.key)
    .sort((a, b) => a.originTime - b.originTime || a.targetTime - b.targetTime);
  // A limit of 50 becomes slice(-50), which takes the last 50 completed rows, or all of them when
  // there are fewer.
  const rows = filterCompletedRecords(selected, { asOf }).slice(
    choices.limit === 'all' ? 0 : -Number(choices.limit),
  );
  const window = Number(choices.rolling);
  // The clock is not compared: when only asOf moves on, the same object is returned and its
  // metrics are not computed again.
  const measures =
    before?.stability.window === window && areSame(before.records, rows)
      ? before
      : measure(rows, window, asOf);
  const isCurrent = currentForecast && modelAnalysisGroupKey(currentForecast) === chosen?.key;
  // After a jump back the archive's last forecasts are not made yet.
  const reference = isCurrent ? currentForecast : selected.findLast(record => record.originTime <= asOf);
  // Without a reference, anchor and predicted stay undefined and the band is asked for at the
  // present clock instead of a forecast's origin.
  const { anchor, predicted, originTime = asOf } = reference ?? {};
  const open = selected.filter(record => record.actual === undefined);
  // At 10:00 an open forecast for 10:05 is pending, while one for 10:00 or 9:55 counts as missing.
  const pending = open.filter(record => record.targetTime > asOf).length;
  return {
    asOf,
    groups,
    chosen,
    measures,
    reference,
    pending,
    archiveAudit,
    missing: open.length - pending,
    band: empiricalErrorBand(rows, {
      confidence: Number(choices.confidence) / 100,
      anchor,
      predicted,
      asOf: originTime,
    }),
  };
}

/** The figures of the chosen group. */
export type AnalysisView = ReturnType<typeof analysisView>;
