/*
 * Polls the relay through `read` until a snapshot is connected and names at least one account. A
 * failure that another read can't mend ends the wait at once; any other is kept as the latest
 * problem, which is what the caller gets when the time has run out.
 */
import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import { pause } from '../../shell/abortable';
import type { IbkrRelaySnapshot } from './snapshot';

const accountsLimit = 15_000;
const step = 750;

function isFinalFailure(error: unknown): boolean {
  const { profileMismatch, status } = failureOf(error);
  return Boolean(profileMismatch) || isRefusedCode(status) || isUnknownRoute(status);
}

/**
 * Reads snapshots until one names the trader's accounts: the relay may answer before TWS has delivered them. `active`
 * tells that the answer is still wanted.
 */
export async function waitForIbkrAccounts(
  read: () => Promise<IbkrRelaySnapshot>,
  active: () => boolean,
): Promise<IbkrRelaySnapshot> {
  const start = Date.now();
  let problem: unknown;
  while (active()) {
    let snapshot: IbkrRelaySnapshot | undefined;
    try {
      snapshot = await read();
    } catch (error) {
      if (isFinalFailure(error)) throw error;
      problem = error;
    }
    // The answer may have become unwanted during the read: even a good snapshot is dropped then,
    // and the error behind the loop ends the wait.
    if (!active()) break;
    if (snapshot?.connected && snapshot.accounts.length) return snapshot;
    if (snapshot)
      problem = new RelayError(
        snapshot.connected
          ? 'TWS connecté, mais aucun compte IBKR n’a encore été reçu. Vérifie l’accès API dans TWS.'
          : 'Relais lancé, mais TWS n’est pas connecté. Ouvre TWS et vérifie le port API Paper / Réel.',
      );
    const left = start + accountsLimit - Date.now();
    // Looked at only behind a read, so a slow one can overrun the limit. With 400 ms left the
    // pause is 400 instead of 750, and a last read follows.
    if (left <= 0) throw problem ?? new RelayError('Connexion aux comptes IBKR non confirmée.');
    await pause(Math.min(step, left));
  }
  throw new RelayError('La connexion IBKR a changé pendant la vérification.');
}
