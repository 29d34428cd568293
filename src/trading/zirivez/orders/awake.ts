import type { Core } from '../account/state';
import { longestDelay } from '../times';
import type { Turn } from './turn';

/** Notes that this page runs. To be called each second: after a long gap it has slept, after a shorter one it was slow. */
export function noteAwake({ lane }: Core): void {
  const [steady, wall] = [performance.now(), Date.now()];
  const last = lane.awake ?? { since: steady, steady, wall };
  // The one clock can be set, the other may stand still while the computer sleeps.
  const hasSlept = Math.max(steady - last.steady, wall - last.wall) > longestDelay;
  lane.awake = { since: hasSlept ? steady : last.since, steady, wall };
}

/** A close was asked for so long ago that much may have changed since. */
export const isLate = ({ leaveBy = Infinity, askedAt = Infinity }: Turn): boolean =>
  Math.max(performance.now() - leaveBy, Date.now() - askedAt) > longestDelay;

/**
 * Fails when a close wakes up long after it was asked for: another position may stand there by now. What closes by itself
 * may take its time on a page that is only slow: its next attempt would be no quicker.
 */
export function requireAwake(turn: Turn): void {
  const { core, exit } = turn;
  if (!exit) return;
  noteAwake(core);
  const hasSlept = core.lane.awake!.since > exit.askedAt;
  if (hasSlept || (isLate(turn) && !exit.automatic))
    throw new Error('La page s’est arrêtée pendant la fermeture. Vérifie la position, puis relance-la.');
}
