import type { JournalForecast } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { MIN_SAMPLE } from './errors/completed';
import { normalizeAuditRecord } from './record';
import type { AuditContext, ForecastRecord } from './types';

/** A projection first seen later than this after its bar could already know where the price went. */
const latestOffer = 30_000;

/** What the audit reads of a forecast of the chart recognition. */
export interface AuditedRecognition {
  illustrative?: boolean;
  isProvisional?: boolean;
  sampleSize: number;
  asOf: number;
  horizon: number;
  anchor: number;
  meanPath?: readonly { offset: number; c: number }[];
}

/** The end of the analogs' mean path as a forecast, while it is still ahead. */
export function recognitionAuditRecord(
  forecast: AuditedRecognition | undefined,
  context: AuditContext & { settingsSignature?: string },
): ForecastRecord | undefined {
  if (!forecast || forecast.illustrative || forecast.isProvisional) return undefined;
  const { sampleSize, asOf, horizon, anchor, meanPath } = forecast;
  const end = meanPath?.at(-1);
  if (!(sampleSize >= MIN_SAMPLE && asOf <= context.now) || end?.offset !== horizon) return undefined;
  return normalizeAuditRecord({
    ...context,
    model: 'Chart Recognition',
    modelVersion: `recognition-mean-v1:${context.settingsSignature || 'default'}`,
    originLabel: 'Moyenne des analogues, prévision figée avant le résultat',
    forecastAsOf: asOf,
    originTime: context.now,
    targetTime: asOf + horizon * minute,
    horizonMinutes: horizon,
    predicted: end.c,
    anchor,
    sampleSize,
  });
}

/** The end of the journal's central path as a forecast, just after the close that it starts from. */
export function journalAuditRecord(
  { paths, anchor, key }: Pick<JournalForecast, 'paths' | 'anchor' | 'key'>,
  context: AuditContext & { settingsSignature?: string; frameDuration: number; closedEnd: number },
): ForecastRecord | undefined {
  const { now, frameDuration, closedEnd } = context;
  const path = paths?.[1];
  if (!path?.length || !(closedEnd <= now && now - closedEnd <= latestOffer)) return undefined;
  return normalizeAuditRecord({
    ...context,
    frame: key,
    model: 'Journal technique · projection P50',
    modelVersion: `journal-continuation-p50-v1:${context.settingsSignature || 'default'}`,
    originLabel: 'Projection centrale P50 à la clôture, figée ; délai de calcul ≤ 30 s',
    forecastAsOf: closedEnd,
    originTime: now,
    targetTime: closedEnd + path.length * frameDuration,
    horizonMinutes: (path.length * frameDuration) / minute,
    anchor,
    predicted: path.at(-1),
  });
}
