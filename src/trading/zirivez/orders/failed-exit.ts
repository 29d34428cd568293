import { after } from '../../../shell/worker-clock';
import type { ActionResult } from '../../action-result';
import { lastKnown, toldClosed } from '../account/last-known';
import type { Core, FailedExit } from '../account/state';
import { positionOn, sameLocalPosition, scopeLabel } from '../records';
import type { Turn } from './turn';

/** For how many ms the read that follows an exit may still show that it went well. */
const readTime = 1000;

/** Keeps an exit that didn't get out, until another one does. `isAnswered` tells whether VevozudU has said why. */
export function noteExit(
  { core, scope, leaveBy }: Turn,
  { outcome, text }: ActionResult,
  isAnswered: boolean,
): void {
  if (outcome === 'unsent') return;
  const now = performance.now();
  // A warning that stands doesn't go away for a moment.
  const quiet = core.lane.failed ? 0 : Math.max(0, Math.min(readTime, (leaveBy ?? now) - now));
  after(quiet, core.after.guard);
  core.lane.failed =
    outcome === 'accepted'
      ? undefined
      : {
          contractId: scope.contract.id,
          label: scopeLabel(scope),
          position: lastKnown(core, scope.contract.id).position,
          reason: isAnswered
            ? text
            : 'VevozudU n’a pas répondu clairement. Vérifie-la, puis relance la fermeture.',
          quietUntil: now + quiet,
          seen: core.connection?.view,
        };
}

/** The exit whose position may still be open, and whether a read has shown that since. */
export function failedExit(core: Core): (FailedExit & { isOpen: boolean }) | undefined {
  const { lane, connection } = core;
  const { failed } = lane;
  const view = connection?.view;
  if (!failed) return undefined;
  if (!view || view === failed.seen)
    return performance.now() < failed.quietUntil ? undefined : { ...failed, isOpen: false };
  const listed = positionOn(view.accountPositions, failed.contractId);
  const position = listed && !toldClosed(core, listed) ? listed : undefined;
  if (position && (!failed.position || sameLocalPosition(failed.position, position)))
    return { ...failed, position, isOpen: true };
  // An order that it was to cancel may have filled a moment ago, or will.
  const isEmpty = view.accountOrders.every(({ contractId }) => contractId !== failed.contractId);
  if (!position && !isEmpty) return { ...failed, isOpen: false };
  lane.failed = undefined;
  return undefined;
}
