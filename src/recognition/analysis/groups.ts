import type { ForecastRecord } from '../audit/types';

const keys = new WeakMap<ForecastRecord, string>();

/** Every contract, source, model, version, unit and horizon has results of its own. */
export function modelAnalysisGroupKey(record: ForecastRecord): string {
  let key = keys.get(record);
  if (key === undefined) {
    const { scope, model, modelVersion, symbol = '', source = '', frame, horizonMinutes } = record;
    keys.set(
      record,
      (key = JSON.stringify([scope, model, modelVersion, symbol, source, frame, horizonMinutes])),
    );
  }
  return key;
}

/** The name of a record's group. */
export function groupLabel({
  model,
  symbol,
  scope,
  frame,
  horizonMinutes,
  source,
  modelVersion,
}: ForecastRecord): string {
  return [model, symbol || scope, frame, `${horizonMinutes} min`, source, `v${modelVersion}`]
    .filter(Boolean)
    .join(' · ');
}

/** The groups of some records, and the one to show: the wanted one, else that of the current forecast, else the last. */
export function chooseGroup(
  records: readonly ForecastRecord[],
  current: ForecastRecord | undefined,
  wanted: string,
) {
  const labelled = new Map<string, ForecastRecord>();
  for (const record of current ? [...records, current] : records)
    labelled.set(modelAnalysisGroupKey(record), record);
  const groups = [...labelled].map(([key, record]) => ({ key, label: groupLabel(record) }));
  const key = labelled.has(wanted) ? wanted : current && modelAnalysisGroupKey(current);
  return { groups, chosen: groups.find(group => group.key === key) ?? groups.at(-1) };
}
