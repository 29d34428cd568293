import { type StayingWarning, understood } from '../../dangers/dangers';
import type { Core } from '../account/state';
import { positionLabel } from '../records';
import { unprotectedPosition } from './guard';

/**
 * The positions that old orders have opened, and which a stop covers: nobody may know of them. A stop that comes a moment
 * after the alarm takes the line of a bare position away before anyone has read it.
 */
export function reopenedWarnings(core: Core): StayingWarning[] {
  return [...core.guards.values()].flatMap(guard => {
    const { contractId, label, reopened } = guard;
    // A position without a stop has a line of its own.
    if (!reopened || unprotectedPosition(guard)) return [];
    const dismiss = understood(() => {
      guard.reopened = undefined;
      core.services.changed();
    });
    return {
      // That of the line on its missing stop: whoever has just heard of the position isn't rung for again.
      key: `bare:${core.accountId}:${contractId}`,
      accountId: core.accountId,
      text: `${label} · Position ${positionLabel(reopened)} ouverte par un ordre resté après une fermeture ou par une sortie. Vérifie-la.`,
      urgent: true,
      actions: [dismiss],
    };
  });
}
