import type { RiskState } from '../risk/types';

/**
 * The money that may still be lost: the cushion, or less where the account's own limits end sooner. Nothing while it isn't
 * known where they end.
 */
export function limitedIdeaCushion(
  cushion: number | undefined,
  risk: RiskState | undefined,
): number | undefined {
  if (cushion === undefined || !Number.isFinite(cushion)) return undefined;
  if (risk?.ready === undefined) return cushion;
  const left = (limit: number, result = Number.NaN) =>
    limit === 0 ? Number.POSITIVE_INFINITY : limit + result;
  const least = Math.min(cushion, left(risk.daily, risk.dailyPnl), left(risk.maximum, risk.totalPnl));
  return Number.isNaN(least) ? undefined : least;
}
