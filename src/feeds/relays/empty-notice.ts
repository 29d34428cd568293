import { chartFeedNames } from '../feed-names';
import type { LiveMarketState } from '../types';

/** What stands over a chart that its relay feed leaves empty. */
export interface EmptyNotice {
  message: string;
  /** The button that may help, with its text. */
  button?: { action: 'accounts' | 'update' | 'micro'; text: string; busy?: boolean };
}

/** Tells why the chart of a relay feed is empty and what the trader can do. */
export function emptyFeedNotice(
  { feedProvider, contract, feedMessage, feedAction, relayUpdate }: LiveMarketState,
  canUpdate: boolean,
): EmptyNotice {
  const feed = chartFeedNames[feedProvider];
  const needsUpdate = feedAction === 'update-extended' && canUpdate;
  const busy = relayUpdate?.pending;
  const detail = busy
    ? 'Mise à jour du relais IBKR en cours…'
    : (needsUpdate && relayUpdate?.error) || feedMessage || `Connexion au flux ${feed}…`;
  const prefix = contract ? `${contract.name} · ` : '';
  const message = detail.startsWith(prefix) ? detail : prefix + detail;

  if (feedAction === 'micro-retry')
    return contract?.microRoot
      ? { message, button: { action: 'micro', text: 'Réessayer la connexion du graphique' } }
      : { message };
  if (needsUpdate)
    return { message, button: { action: 'update', text: 'Mettre à jour le relais IBKR', busy } };
  if (!feedAction) return { message };
  return { message, button: { action: 'accounts', text: `Comptes ${feed}` } };
}
