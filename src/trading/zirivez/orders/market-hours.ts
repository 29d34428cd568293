import { closedMarket, futuresClosed } from '../../market-hours';
import type { Core } from '../account/state';

/** Whether the futures market is closed, as this window's clock and prints tell. */
export function marketClosed({ services, lastPrint }: Core): boolean {
  const now = Date.now() - (services.context()?.clockAhead ?? 0);
  return futuresClosed(now, performance.now() - (lastPrint?.advancedAt ?? -Infinity));
}

/** Fails while the market is closed. */
export function requireMarket(core: Core): void {
  if (marketClosed(core)) throw new Error(closedMarket);
}
