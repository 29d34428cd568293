import { steadyNow } from '../../../shell/steady-clock';
import { type AccountKey, zirivezKey } from '../../accounts/account-key';
import { exitPatience } from '../../dangers/held-exits';
import type { SeenPosition } from '../../dangers/unread-positions';
import { lastKnown } from '../account/last-known';
import type { Core } from '../account/state';
import { signedSize } from '../records';
import { openContracts } from './lost-limits';

/** After one that has failed, the next read of an account may take so many ms. */
const longestPause = 12_000;

/**
 * Makes what gives the last known positions of accounts that the panel no longer shows, or has long not read, though the
 * trader counts on them.
 */
export function createUnreadPositions(isListed: (accountId: number) => boolean) {
  /** When each account was last in sight, or not wanted there. */
  const inSight = new Map<AccountKey, number>();

  function isInSight({ accountId, connection, known, services }: Core): boolean {
    if (!services.expected() || services.isSignedOut()) return true;
    // A replay or another market takes its place by the trader's choice.
    if (!connection) return isListed(accountId);
    return connection.view !== undefined && performance.now() - (known?.begunAt ?? 0) < longestPause;
  }

  /** The last known positions of an account that is out of sight. To be asked for every second. */
  function read(core: Core): SeenPosition[] {
    const account = zirivezKey(core.accountId);
    const now = steadyNow();
    if (isInSight(core)) inSight.set(account, now);
    if (now - (inSight.get(account) ?? now) < exitPatience) return [];
    return openContracts(core).map(contract => ({
      account,
      contract,
      about: core.guards.get(contract)?.label ?? `${core.label ?? account} · ${contract}`,
      quantity: signedSize(lastKnown(core, contract).position),
      reason: core.connection ? 'VevozudU ne répond pas.' : 'Session VevozudU interrompue.',
    }));
  }

  return read;
}
