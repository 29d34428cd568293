import { exchangeNow } from '../../../feeds/market-clock';
import { after } from '../../../shell/worker-clock';
import type { ActionResult } from '../../action-result';
import type { ZirivezPosition } from '../../types';
import { refreshInventory } from '../account/inventory';
import { awaitsSight, hiddenOpen, isOver, lastKnown, toldClosed, toldFlat } from '../account/open-now';
import type { Core, ExitUnderWay, FailedExit } from '../account/state';
import { isLeaving, leavingSize, positionOn, sameLocalPosition, scopeLabel } from '../records';
import { exitTime, lateTime } from '../times';
import type { Turn } from './turn';

/** So many ms before the trader hears of an exit that another close has left open, the account is read once more. */
const lastLook = 400;
/** For how many ms the read that follows an exit may still show that it went well. */
const readTime = 1000;

const exitOf = (
  { core, scope, askedAt = Date.now(), exit }: Turn,
  reason: string,
  quietUntil: number,
): FailedExit => ({
  contractId: scope.contract.id,
  label: scopeLabel(scope),
  position: lastKnown(core, scope.contract.id).position,
  askedAt: askedAt - Date.now() + exchangeNow(core.services.context()?.clockAhead ?? 0),
  reason,
  quietUntil,
  hasLeft: exit?.leftAt !== undefined,
  part: exit?.part,
  seen: core.connection?.view,
});

/** Keeps an exit that didn't get out, until another one does. `isAnswered` tells whether VevozudU has said why. */
export function noteExit(
  turn: Turn,
  { part, isSignedOut: startsAnew }: ExitUnderWay,
  { outcome, text }: ActionResult,
  isAnswered: boolean,
): void {
  const { core, leaveBy } = turn;
  const now = performance.now();
  const { failed } = core.lane;
  // A part that has left says nothing of another one.
  const isOther = outcome === 'accepted' && part && failed?.part && now < failed.quietUntil;
  if (outcome === 'unsent' || isOther) return;
  const left = (leaveBy ?? now) - now;
  // A warning that stands doesn't go away for a moment.
  const quiet = failed ? 0 : Math.max(0, startsAnew ? left + lateTime - exitTime : Math.min(readTime, left));
  after(quiet, core.after.guard);
  const reason = isAnswered
    ? text
    : 'VevozudU n’a pas répondu clairement. Vérifie-la, puis relance la fermeture.';
  core.lane.failed =
    outcome === 'accepted' ? undefined : { ...exitOf(turn, reason, now + quiet), startsAnew };
}

/** An exit relies on another close. The trader hears of it when that doesn't take his position off in time. */
export function noteFollower(turn: Turn): void {
  const { core, leaveBy = performance.now() } = turn;
  const quietUntil = leaveBy + lateTime - exitTime;
  const left = Math.max(0, quietUntil - performance.now());
  // The last read may have come between the position that the other close was for and the next.
  after(Math.max(0, left - lastLook), () => void refreshInventory(core));
  after(left, core.after.guard);
  const reason = 'une fermeture était déjà partie. Vérifie la position, puis relance la fermeture.';
  const { failed } = core.lane;
  if (failed && !failed.follows) return;
  // The position may have come after what the exit before this one has followed.
  const tellAt = Math.min(quietUntil, failed?.quietUntil ?? Infinity);
  core.lane.failed = { ...exitOf(turn, reason, tellAt), follows: true };
}

/** What the exit relied on was larger than the position: it has opened the next one. */
const hasTurned = ({ follows, position: before, seen }: FailedExit) =>
  follows && before && leavingSize(before, seen?.accountOrders ?? []) > before.size;

/** The position is the one that the trader wanted to leave, or was there then without showing yet. */
const isMeant = (failed: FailedExit, position: ZirivezPosition) =>
  !failed.position ||
  sameLocalPosition(failed.position, position) ||
  Date.parse(position.creationTimestamp ?? '') <= failed.askedAt ||
  hasTurned(failed);

/** The part that was to leave has left: its order has turned up. */
const isOff = ({ part }: FailedExit): boolean => !!part?.ids.size;

/** An exit with its position as it is known now. */
type Doubtful = FailedExit & { isOpen: boolean };

/** What has become of the position that an exit was to close; `pending` while nothing speaks against it yet. */
function judge(core: Core, failed: FailedExit): Doubtful | 'pending' | 'over' {
  const { contractId, position: before, quietUntil, seen, follows, startsAnew, part } = failed;
  const view = core.connection?.view;
  const isQuiet = performance.now() < quietUntil;
  if (isOff(failed)) return 'over';
  // Nothing was open when it failed, and VevozudU has said so: only the lists are late.
  if (!before && toldFlat(core, contractId)) return 'over';
  if (isQuiet && (follows || startsAnew || part?.answer === 'unknown' || !view || view === seen))
    return 'pending';
  if (!view || view === seen)
    return follows && toldFlat(core, contractId) ? 'over' : { ...failed, isOpen: false };
  const listed = positionOn(view.accountPositions, contractId);
  const position = listed && !toldClosed(core, listed) ? listed : hiddenOpen(core, contractId);
  if (position && isMeant(failed, position))
    return follows && isLeaving(position, view.accountOrders)
      ? 'pending'
      : { ...failed, position, isOpen: true };
  // It was to take off what the lists have yet to show.
  if (!before && !position && awaitsSight(core, contractId)) return 'pending';
  // An order that it was to cancel may have filled a moment ago, or will.
  const isEmpty = view.accountOrders.every(order => order.contractId !== contractId || isOver(core, order));
  if (position || isEmpty || follows) return 'over';
  // The orders of a position that has just ended may be listed for a moment longer.
  return isQuiet ? 'pending' : { ...failed, isOpen: false };
}

/** The exit whose position may still be open, and whether a read has shown that since. */
export function failedExit(core: Core): Doubtful | undefined {
  const { failed } = core.lane;
  const now = failed ? judge(core, failed) : 'over';
  if (now === 'over') core.lane.failed = undefined;
  return typeof now === 'string' ? undefined : now;
}
