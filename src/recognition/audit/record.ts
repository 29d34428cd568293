import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ForecastCandidate, ForecastRecord, TimedClose } from './types';

/** Names the forecasts that are comparable with one. */
export const auditGroupKey = ({
  scope,
  model,
  modelVersion,
  frame,
  horizonMinutes,
}: ForecastCandidate): string => JSON.stringify([scope, model, modelVersion, frame, horizonMinutes]);

/** The same for all forecasts of a group that were computed from the same data. */
export const auditRecordId = (record: ForecastCandidate): string =>
  `${auditGroupKey(record)}:${record.forecastAsOf ?? record.originTime}`;

/** Whether two forecasts run at the same time; one may start at the other's target. */
export const overlaps = (a: ForecastRecord, b: ForecastRecord): boolean =>
  a.originTime < b.targetTime && b.originTime < a.targetTime;

/** A record as it stood before its outcome. */
export const withoutOutcome = ({ actual, observedAt, ...issued }: ForecastRecord): ForecastRecord => issued;

/** The first copy of a forecast stands, and only takes from a later one an outcome that it lacks. */
export function mergeCopies(first: ForecastRecord, later: ForecastRecord): ForecastRecord {
  if (first.actual !== undefined) return first;
  const { unscorableReason, ...issued } = first;
  if (later.actual !== undefined) return { ...issued, actual: later.actual, observedAt: later.observedAt };
  return later.unscorableReason && !unscorableReason
    ? { ...first, unscorableReason: later.unscorableReason }
    : first;
}

const areFinite = (...values: unknown[]) => values.every(Number.isFinite);

/** A sound copy of a record, without an outcome or a band that contradicts its times; nothing when it is no forecast. */
export function normalizeAuditRecord(value: unknown): ForecastRecord | undefined {
  const given = (value ?? {}) as ForecastCandidate;
  const { scope, model, modelVersion, frame, originTime, targetTime, anchor, predicted, horizonMinutes } =
    given;
  if (![scope, model, modelVersion, frame].every(text => typeof text === 'string' && text)) return undefined;
  if (!areFinite(originTime, targetTime, anchor, predicted, horizonMinutes)) return undefined;
  if (targetTime <= originTime || Math.min(anchor, predicted, horizonMinutes) <= 0) return undefined;
  const { actual, observedAt, lower, upper, nominalCoverage, bandIssuedAt, ...rest } = given;
  const record: ForecastRecord = { ...rest, id: String(given.id || auditRecordId(given)) };
  if (areFinite(actual, observedAt) && observedAt! >= targetTime)
    Object.assign(record, { actual, observedAt });
  const isBand = areFinite(lower, upper, nominalCoverage, bandIssuedAt) && lower! <= upper!;
  if (isBand && nominalCoverage! > 0 && nominalCoverage! < 1 && bandIssuedAt! <= originTime)
    Object.assign(record, { lower, upper, nominalCoverage, bandIssuedAt });
  return record;
}

/** The closes that had been made at `now`, rising in time; the last bar of an end wins. Minutes must be whole ones. */
export function closedAuditBars(
  bars: readonly Pick<Bar, 'time' | 'endTime' | 'c'>[],
  now: number,
  duration = minute,
): TimedClose[] {
  const byEnd = new Map<number, TimedClose>();
  for (const { time, endTime: known, c } of bars) {
    const endTime = Number.isFinite(known) ? known! : time + duration;
    if (!Number.isFinite(time + c) || !(time < endTime && endTime <= now)) continue;
    if (duration !== minute || (time % minute === 0 && endTime % minute === 0))
      byEnd.set(endTime, { endTime, c });
  }
  return [...byEnd.values()].sort((a, b) => a.endTime - b.endTime);
}

/** A short name of some settings: 32-bit FNV-1a of their JSON text. */
export function auditConfigurationSignature(value: unknown): string {
  let hash = 2166136261;
  for (const character of JSON.stringify(value ?? {}))
    hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return (hash >>> 0).toString(36);
}
