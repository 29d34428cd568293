import type { Departure } from '../../trading/accounts/types';
import type { Panel } from '../panel';

/** Goes on once the trader knows what would go unwatched. A window without trading guards nothing. */
export function depart(panel: Panel, departure: Departure, go: () => void, stay?: () => void): void {
  if (panel.trading) panel.trading.accounts.depart(departure, go, stay);
  else go();
}
