import type { ServiceError } from '../../shell/net/service-error';
import type { MiniChartReading } from './types';

const eliteChartAge = 75_000;

/** Whether Finviz Elite vouched for the forming candle of an entry a short while ago. */
export function isFreshElite({ verifiedAt, liveMinute }: MiniChartReading, now: number): boolean {
  if (verifiedAt === undefined || liveMinute === undefined) return false;
  return now >= verifiedAt && now - verifiedAt <= eliteChartAge && now - liveMinute <= eliteChartAge;
}

/** The kind of a provider's failure, such as "quota" or "permission". */
export const failureKind = (error: unknown): string | undefined => (error as { kind?: string } | null)?.kind;

/** When a provider may be asked again after its quota was used up. */
export function retryTime(error: unknown): number {
  const { retryAt, retryAfter } = error as Partial<ServiceError>;
  const now = Date.now();
  if (Number.isFinite(retryAt)) return Math.max(now + 1000, retryAt!);
  return now + 1000 * Math.max(5, retryAfter || 15);
}
