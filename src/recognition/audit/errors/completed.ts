import type { CompletedRecord, ForecastRecord } from '../types';

/** The most records that a statistic takes. */
export const MAX_RECORDS = 5000;

/** The fewest past errors from which an interval is told. */
export const MIN_SAMPLE = 30;

/** The time at which a statistic stands: it knows no later outcome. */
export interface AsOf {
  asOf?: number;
}

const groupFields = [
  'model',
  'modelVersion',
  'scope',
  'symbol',
  'source',
  'frame',
  'horizonMinutes',
] as const;

/** Positive where the model was too low. */
export const errorOf = ({ actual, predicted }: CompletedRecord): number => actual - predicted;

/** The error in per cent of the price at the origin; not a number without that price. */
export const percentError = (row: CompletedRecord): number =>
  row.anchor > 0 ? (errorOf(row) / row.anchor) * 100 : NaN;

/** The error of the forecast that nothing moves; not a number without the price at the origin. */
export const naiveError = ({ actual, anchor }: CompletedRecord): number =>
  anchor > 0 ? actual - anchor : NaN;

/** The records whose outcome was known at a time, each once, by target. */
export function filterCompletedRecords(
  records: readonly ForecastRecord[],
  { asOf = Date.now() }: AsOf = {},
): CompletedRecord[] {
  if (!Number.isFinite(asOf)) return [];
  const ids = new Set<string>();
  return records
    .filter((record): record is CompletedRecord => {
      const {
        id,
        originTime,
        targetTime,
        observedAt = NaN,
        actual = NaN,
        predicted,
        horizonMinutes = 1,
      } = record;
      if (!Number.isFinite(originTime + horizonMinutes + (actual - predicted)) || horizonMinutes <= 0)
        return false;
      if (!(originTime < targetTime && targetTime <= observedAt && observedAt <= asOf) || ids.has(id))
        return false;
      ids.add(id);
      return true;
    })
    .sort((a, b) => a.targetTime - b.targetTime || a.originTime - b.originTime || a.observedAt - b.observedAt)
    .slice(-MAX_RECORDS);
}

/** The completed records, but none at all where they are of several models or contexts. */
export function comparable(records: readonly ForecastRecord[], options?: AsOf) {
  const rows = filterCompletedRecords(records, options);
  const eligibleN = rows.length;
  const others = rows.filter(row => groupFields.some(field => row[field] !== rows[0][field]));
  if (!others.length) return { rows, eligibleN, groupCount: Math.min(1, eligibleN), reason: undefined };
  const groupCount =
    1 + new Set(others.map(row => JSON.stringify(groupFields.map(field => row[field])))).size;
  const reason = 'Choisis un seul modèle, une seule version et un contexte de prévision identique.';
  return { rows: [], eligibleN, groupCount, reason };
}
