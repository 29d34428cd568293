import { answeredNow, exchangeNow } from '../../../feeds/market-clock';
import { globexTradingHours } from '../../../market-time/time/globex-rest';
import { clockDoubt, closedMarket, futuresClosed, nearClose } from '../../market-hours';
import type { Core } from '../account/state';

const exchangeTime = ({ services }: Core) => exchangeNow(services.context()?.clockAhead ?? 0);

/** Whether the futures market is closed, as VevozudU's answers tell, else this window's clock and prints. */
export const marketClosed = (core: Core): boolean =>
  futuresClosed(exchangeTime(core), performance.now() - (core.lastPrint?.advancedAt ?? -Infinity));

/**
 * Whether the market may be closed, though the time speaks against it: a stop that is cancelled now may not come back. On a
 * shortened day some futures trade on for a while, others don't.
 */
export function mayBeClosed(core: Core): boolean {
  const now = exchangeTime(core);
  return nearClose(now) || !globexTradingHours(now + clockDoubt);
}

/** Fails while the market is closed. This computer's clock alone keeps nobody in a position: then VevozudU must say so. */
export function requireMarket(core: Core): void {
  if (answeredNow() !== undefined && marketClosed(core)) throw new Error(closedMarket);
}
