import type { Core } from '../account/state';
import { positionLabel } from '../records';
import type { StayingWarning } from '../types';
import { unprotectedPosition } from './guard';

/** The positions that old orders have opened, and which a stop covers: nobody may know of them. */
export function reopenedWarnings(core: Core): StayingWarning[] {
  return [...core.guards.values()].flatMap(guard => {
    const { contractId, label, reopened } = guard;
    // A position without a stop has a line of its own, and whoever has protected it knows it.
    if (reopened && unprotectedPosition(guard)) guard.reopened = undefined;
    if (!guard.reopened) return [];
    const dismiss = {
      label: 'Compris',
      run() {
        guard.reopened = undefined;
        core.services.changed();
      },
    };
    return {
      key: `reopened:${core.accountId}:${contractId}`,
      accountId: core.accountId,
      text: `${label} · Position ${positionLabel(guard.reopened)} ouverte par un ordre resté après une fermeture. Vérifie-la.`,
      urgent: true,
      actions: [dismiss],
    };
  });
}
