import { globexBounds, globexSession } from '../../../market-time/time/clock';
import type { Core } from '../account/state';

/** A print that comes so many ms after the close shows that it is this computer's clock that is wrong. */
const lastPrint = 15_000;

/** Whether the futures market is closed. Nothing is filled then, and a stop that is cancelled can't come back. */
export function marketClosed({ services, lastPrint: print }: Core): boolean {
  const now = Date.now() - (services.context()?.clockAhead ?? 0);
  if (globexSession(now).open) return false;
  const quiet = performance.now() - (print?.advancedAt ?? -Infinity);
  return !(quiet < lastPrint && now - quiet - globexBounds(now).end > lastPrint);
}

/** Why no close leaves now. */
const closedMarket =
  'Marché fermé : la position garde ses ordres et ses stops. Ferme-la à la réouverture, à 18:00 à New York.';

/** Fails while the market is closed. */
export function requireMarket(core: Core): void {
  if (marketClosed(core)) throw new Error(closedMarket);
}
