import { formatRiskDuration } from '../../tables-alerts/timers/duration';

/** Writes a duration to the nearest second without its empty parts: "1 h 30 min". */
export function formatElapsed(ms: number): string {
  return formatRiskDuration(1000 * Math.round(ms / 1000)).replace(/ 0 s$/, '');
}
