import { type StayingWarning, understood } from '../../dangers/dangers';
import { unansweredText } from '../../dangers/unanswered';
import type { Core } from '../account/state';
import { failedExit } from '../orders/failed-exit';
import { unansweredOrders } from '../orders/unanswered';
import { zirivezOrderLabel } from '../orders/wire';
import { positionLabel, sameLocalPosition, scopeLabel } from '../records';
import { holdLimit, lateTime } from '../times';
import { hasUncertainStop } from './guard';

/** What the trader wanted to leave and may still hold. Another line about the same contract says more. */
export function exitWarnings(core: Core, others: readonly StayingWarning[]): StayingWarning[] {
  const { connection, accountId, lane } = core;
  const warn = (
    kind: string,
    contractId: string,
    text: string,
    ...actions: StayingWarning['actions']
  ): StayingWarning[] => [
    { key: `${kind}:${accountId}:${contractId}`, accountId, text, urgent: true, actions },
  ];
  // What becomes of the exit of a touched level is told by that level's line.
  const isTold = (contractId: string) =>
    core.guards.get(contractId)?.plan?.exit !== undefined ||
    others.some(({ key }) =>
      ['touched', 'bare', 'leftovers'].some(kind => key === `${kind}:${accountId}:${contractId}`),
    );
  const { askedAt = Infinity, leftAt } = lane.exit ?? {};
  if (connection && leftAt === undefined && performance.now() - askedAt >= lateTime)
    return isTold(connection.scope.contract.id)
      ? []
      : warn(
          'late exit',
          connection.scope.contract.id,
          `${scopeLabel(connection.scope)} · FERMETURE PAS ENCORE PARTIE : VevozudU ne répond pas. Ferme la position sur VevozudU.`,
        );
  const failed = failedExit(core);
  if (!failed) return [];
  if (isTold(failed.contractId)) {
    // A line on stops that may yet stand goes when they do, and the position is still open then.
    if (!hasUncertainStop(core.guards.get(failed.contractId))) lane.failed!.toldOf = failed.position;
    return [];
  }
  // The other line has gone since its position is protected. One that has taken its place may still be unknown, and the
  // trader still relies on a close that never left.
  if (failed.hasLeft && sameLocalPosition(failed.toldOf, failed.position)) {
    lane.failed = undefined;
    return [];
  }
  const state =
    failed.isOpen && failed.position
      ? `Position ${positionLabel(failed.position)} TOUJOURS OUVERTE`
      : 'Fermeture NON confirmée';
  const dismiss = understood(() => {
    lane.failed = undefined;
    core.services.changed();
  });
  // Another reason rings again, the same one doesn't, whatever is left of the position.
  const text = `${failed.label} · ${state} : ${failed.reason}`;
  return warn(`failed exit ${failed.reason}`, failed.contractId, text, dismiss);
}

/** The orders of which nobody knows whether they will still fill. */
export const unansweredWarnings = (core: Core): StayingWarning[] =>
  unansweredOrders(core, holdLimit).map(({ tag, label, body }) => ({
    key: `unanswered:${tag}`,
    accountId: core.accountId,
    text: unansweredText(label, zirivezOrderLabel(body)),
    urgent: true,
    actions: [],
  }));
