import type { RiskState } from '../risk/types';

/** The money that may still be lost: the cushion, or less where the account's own limits end sooner. */
export function limitedIdeaCushion(
  cushion: number | undefined,
  risk: RiskState | undefined,
): number | undefined {
  if (cushion === undefined || !Number.isFinite(cushion)) return undefined;
  if (!risk?.ready) return cushion;
  const left = (limit: number, result = 0) => (limit > 0 ? limit + result : Number.POSITIVE_INFINITY);
  return Math.min(cushion, left(risk.daily, risk.dailyPnl), left(risk.maximum, risk.totalPnl));
}
