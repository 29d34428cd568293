import { zirivezKey } from '../../accounts/account-key';
import { exitPatience } from '../../dangers/held-exits';
import type { SeenPosition } from '../../dangers/unread-positions';
import { lastKnown } from '../account/last-known';
import type { Core } from '../account/state';
import { signedSize } from '../records';
import { openContracts } from './lost-limits';

/** After one that has failed, the next read of an account may take so many ms. */
const longestPause = 12_000;

/** The account is in sight, or not wanted there. `isListed` tells whether the session has it. */
function isInSight({ connection, known, services }: Core, isListed: boolean): boolean {
  if (!services.expected() || services.isSignedOut()) return true;
  // A replay or another market takes its place by the trader's choice.
  if (!connection) return isListed;
  return connection.view !== undefined && performance.now() - (known?.begunAt ?? 0) < longestPause;
}

/**
 * The last known positions of an account that the panel no longer shows, or has long not read, though the trader counts
 * on it. To be asked for every second.
 */
export function unreadPositions(core: Core, isListed: boolean): SeenPosition[] {
  const now = performance.now();
  if (isInSight(core, isListed)) core.inSightAt = now;
  if (now - (core.inSightAt ?? now) < exitPatience) return [];
  const account = zirivezKey(core.accountId);
  return openContracts(core).map(contract => ({
    account,
    contract,
    about: core.guards.get(contract)?.label ?? `${core.label ?? account} · ${contract}`,
    quantity: signedSize(lastKnown(core, contract).position),
    reason: core.connection ? 'VevozudU ne répond pas.' : 'Session VevozudU interrompue.',
  }));
}
