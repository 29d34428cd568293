/*
 * Posts an account search at a fixed period while a token exists, and turns the answer into a
 * provider health or a rejected session.
 */
import type { ProviderHealth } from '../../brokers/provider-health';
import { errorStatus } from '../../feeds/history-request';
import { post } from '../../feeds/zirivez/zirivez-rest';
import type { Panel } from '../panel';

const period = 30_000;
/**
 * Shorter than the period, so a hanging request is given up before the next turn.
 */
const limit = 8000;

declare module '../panel' {
  interface Panel {
    /** How well each provider answers. */
    providerHealth?: ProviderHealth;
  }
}

/** Asks VevozudU again and again whether the session still holds. */
export function startProviderProbe(panel: Panel): void {
  let busy = false;

  async function probe(token: string): Promise<void> {
    try {
      const request = { onlyActiveAccounts: true };
      const { accounts } = await post('/Account/search', request, token, AbortSignal.timeout(limit));
      // The token may have changed during the request; an answer for the old one says nothing
      // about the new session.
      if (panel.token !== token) return;
      if (!Array.isArray(accounts)) throw new Error('Réponse de comptes invalide.');
      const health = accounts.length ? 'stable' : 'unstable';
      panel.providerHealth?.set('zirivez', health, `${accounts.length} compte(s) confirmé(s).`);
    } catch (error) {
      // A 401 rejects the token that was asked with, even if another has replaced it.
      if (errorStatus(error) === 401) panel.zirivez?.rejectZirivezSession(token);
      else if (panel.token === token) panel.providerHealth?.failed('zirivez', error);
    }
  }

  panel.ticks.add(period, 10, 'provider probe', () => {
    if (busy || !panel.token) return;
    busy = true;
    void probe(panel.token).finally(() => {
      busy = false;
    });
  });
}
