import { exchangeNow } from '../../../feeds/market-clock';
import { after } from '../../../shell/worker-clock';
import type { ActionResult } from '../../action-result';
import type { ZirivezPosition } from '../../types';
import { refreshInventory } from '../account/inventory';
import {
  awaitsSight,
  hiddenOpen,
  isOver,
  isTurning,
  lastKnown,
  toldClosed,
  toldFlat,
} from '../account/open-now';
import type { Core, FollowedExit } from '../account/state';
import { mergeTrades } from '../account/stats';
import { isLeaving, positionOn, sameLocalPosition, scopeLabel } from '../records';
import { closeFillTime, exitTime, lateTime, listLag } from '../times';
import type { SentOrder } from './sent-orders';
import { type Turn, WriteFailure, writeCode } from './turn';

/** So many ms before the trader hears of an exit that another close has left open, the account is read once more. */
const lastLook = 400;
/** For how many ms the read that follows an exit may still show that it went well. */
const readTime = 1000;

const unclear = 'VevozudU n’a pas répondu clairement. Vérifie la position, puis relance la fermeture.';
const relying = 'une fermeture était déjà partie. Vérifie la position, puis relance la fermeture.';
const unfilled =
  'la fermeture est partie, mais n’est pas exécutée. Vérifie la position et son ordre sur VevozudU.';
const unturned =
  'l’inversion n’est pas confirmée. Regarde sur VevozudU si son ordre attend encore avant de fermer la position.';
const unsent =
  'l’inversion n’est pas partie, car l’annulation du TP n’est pas confirmée. Relance-la, ou ferme la position.';

/** Follows an exit, and judges it once `quietUntil` has passed, on the monotonic clock. */
function follow(
  { core, scope, askedAt = Date.now(), exit }: Turn,
  known: Pick<FollowedExit, 'standing' | 'reason' | 'quietUntil'> & Partial<FollowedExit>,
): void {
  core.lane.followed.set(scope.contract.id, {
    contractId: scope.contract.id,
    label: scopeLabel(scope),
    position: lastKnown(core, scope.contract.id).position,
    askedAt: askedAt - Date.now() + exchangeNow(core.services.context()?.clockAhead ?? 0),
    hasLeft: exit?.leftAt !== undefined,
    automatic: exit?.automatic ?? false,
    parts: exit?.part ? [exit.part] : [],
    seen: core.connection?.view,
    ...known,
  });
  after(Math.max(0, known.quietUntil - performance.now()), core.after.guard);
}

/** Reads the account just before what is followed is judged: the last read may have come before its close was filled. */
function readBefore({ core, scope }: Turn, judgedAt: number): void {
  after(Math.max(0, judgedAt - lastLook - performance.now()), () => {
    if (followed(core, scope.contract.id)) void refreshInventory(core);
  });
}

/** What is to take a position off has left at a moment of the monotonic clock, and has yet to be filled. */
function noteFilling(
  turn: Turn,
  leftAt: number,
  known: Pick<FollowedExit, 'reason'> & Partial<FollowedExit>,
): void {
  const quietUntil = leftAt + closeFillTime;
  readBefore(turn, quietUntil);
  const failed = followed(turn.core, turn.scope.contract.id);
  // A line that stands doesn't go away for a moment.
  const isTold = failed?.isTold && failed.reason === known.reason;
  follow(turn, { standing: 'filling', quietUntil, hasLeft: true, isTold, ...known });
}

/** What was to take a position off has failed, or so it seems. It has so many ms to show that it went well. */
function noteFailure(
  turn: Turn,
  patience: number,
  known: Pick<FollowedExit, 'standing' | 'reason'> & Partial<FollowedExit>,
): void {
  const failed = followed(turn.core, turn.scope.contract.id);
  // A line that stands doesn't go away for a moment.
  const stands = failed && (failed.isTold || failed.standing !== 'filling');
  follow(turn, { quietUntil: performance.now() + (stands ? 0 : patience), ...known });
}

/** Follows a reversal that has left: half of it is an exit. */
export function noteReversal(
  turn: Turn,
  position: ZirivezPosition,
  leftAt: number,
  failure?: WriteFailure,
): void {
  const known = { position, reason: unturned };
  const standing = failure?.outcome === 'unknown' ? 'unclear' : 'refused';
  // One that has long left without an answer is told by a line on its order, which ends with the answer.
  const patience = performance.now() - leftAt < lateTime ? readTime : 0;
  // What it may have opened isn't meant.
  if (failure) noteFailure(turn, patience, { standing, askedAt: Number.NEGATIVE_INFINITY, ...known });
  else noteFilling(turn, leftAt, known);
}

/** A reversal has stayed behind the target that it was to cancel first. One that VevozudU no longer knows may have filled. */
export function noteKeptTarget(turn: Turn, position: ZirivezPosition, failure: WriteFailure): void {
  if (writeCode(failure) === 2) return;
  // Whatever became of the cancel, the next read shows the position.
  const known = { standing: 'refused', askedAt: Number.NEGATIVE_INFINITY } as const;
  noteFailure(turn, readTime, { ...known, position, reason: unsent });
}

/** VevozudU has accepted an exit. */
function noteAccepted(turn: Turn): void {
  const { core, scope, exit: { leftAt, part } = {} } = turn;
  const failed = followed(core, scope.contract.id);
  // A part that has left says nothing of another one.
  const other = part && failed?.parts.length && performance.now() < failed.quietUntil ? failed : undefined;
  if (other && other.standing !== 'filling') return;
  const { position } = lastKnown(core, scope.contract.id);
  const parts = [...(other?.parts ?? []), ...(part ? [part] : [])];
  if (position && leftAt !== undefined) noteFilling(turn, leftAt, { reason: unfilled, parts });
  else core.lane.followed.delete(scope.contract.id);
}

/** Why an exit didn't get out, and what to do: VevozudU's own words don't tell that. */
function reasonOf(text: string, error: unknown): string {
  if (!(error instanceof WriteFailure)) return text;
  if (error.outcome === 'unknown') return unclear;
  const isOwn = text === (error.cause as Error).message;
  return isOwn
    ? `${text.replace(/\.?$/, '.')} Relance la fermeture, ou ferme la position sur VevozudU.`
    : text;
}

/** Keeps an exit until its position is off. `error` is what has ended it. */
export function noteExit(turn: Turn, { outcome, text }: ActionResult, error: unknown): void {
  if (outcome === 'unsent') return;
  if (outcome === 'accepted') {
    noteAccepted(turn);
    return;
  }
  const now = performance.now();
  const left = (turn.leaveBy ?? now) - now;
  const isCutOff = turn.exit?.isSignedOut;
  noteFailure(turn, Math.max(0, isCutOff ? left + lateTime - exitTime : Math.min(readTime, left)), {
    standing: isCutOff ? 'cut-off' : outcome === 'unknown' ? 'unclear' : 'refused',
    reason: reasonOf(text, error),
  });
}

/** An exit relies on another close. The trader hears of it when that doesn't take his position off in time. */
export function noteFollower(turn: Turn): void {
  const { core, scope, leaveBy = performance.now() } = turn;
  const due = leaveBy + lateTime - exitTime;
  readBefore(turn, due);
  const failed = followed(core, scope.contract.id);
  const { position } = lastKnown(core, scope.contract.id);
  const turns = position !== undefined && isTurning(core, position);
  // A part leaves the rest open, and a reversal opens the next position: both are to leave now.
  const leavesRest = failed?.standing === 'filling' && (turns || failed.parts.length > 0);
  if (failed && failed.standing !== 'relying' && !leavesRest) return;
  follow(turn, {
    standing: 'relying',
    reason: relying,
    // The position may have come after what the exit before this one has followed.
    quietUntil: Math.min(due, failed?.quietUntil ?? Infinity),
    isTold: failed?.isTold,
    ...(turns && { askedAt: Infinity }),
  });
}

/** The position is the one that the trader wanted to leave, or was there then without showing yet. */
const isMeant = (failed: FollowedExit, position: ZirivezPosition) =>
  !failed.position ||
  sameLocalPosition(failed.position, position) ||
  Date.parse(position.creationTimestamp ?? '') <= failed.askedAt;

/** An exit with its position as it is known now. */
export type Doubtful = FollowedExit & { isOpen: boolean };

/** All orders that were to take off a part have been executed. */
function areFilled({ connection }: Core, parts: readonly SentOrder[]): boolean {
  const executions = connection ? mergeTrades(connection.ledger) : [];
  return parts.every(({ orderId, body }) => {
    const fills = executions.filter(trade => trade.orderId === orderId);
    return fills.reduce((sum, { size }) => sum + size, 0) >= body.size;
  });
}

/** The hub has told of the contract's orders since a moment of the monotonic clock, and has been there all the time. */
function isHeard({ toldOrders, connection }: Core, { contractId }: FollowedExit, since: number): boolean {
  const { inventorySocket, heardFrom = Infinity } = connection ?? {};
  const isThere = inventorySocket !== undefined && heardFrom <= since;
  return (
    isThere &&
    [...toldOrders.values()].some(({ order, at }) => order.contractId === contractId && at >= since)
  );
}

/** The trader hears, or has heard, that what is to take his position off isn't filled. */
function isFillLate(core: Core, exit: FollowedExit): boolean {
  // Where the hub is silent there are only the lists, and they may be late.
  const leftAt = exit.quietUntil - closeFillTime;
  const due = isHeard(core, exit, leftAt) ? exit.quietUntil : leftAt + listLag;
  const isRead = (core.known?.begunAt ?? -Infinity) >= due - readTime;
  return exit.isTold || (performance.now() >= due && isRead);
}

/** What has become of the position that is to leave by what VevozudU has accepted. */
function judgeFilling(core: Core, exit: FollowedExit): Doubtful | 'pending' | 'over' {
  const { parts } = exit;
  const { position } = lastKnown(core, exit.contractId);
  if (!sameLocalPosition(exit.position, position) || (parts.length && areFilled(core, parts))) return 'over';
  return isFillLate(core, exit) ? { ...exit, position, isOpen: true } : 'pending';
}

/** What has become of the position that an exit was to close; `pending` while nothing speaks against it yet. */
function judge(core: Core, failed: FollowedExit): Doubtful | 'pending' | 'over' {
  const { contractId, position: before, standing, quietUntil, seen, parts } = failed;
  if (standing === 'filling') return judgeFilling(core, failed);
  const view = core.connection?.view;
  const isQuiet = performance.now() < quietUntil;
  const relies = standing === 'relying';
  // The part that was to leave has left: its order has turned up.
  if (parts.some(({ ids }) => ids.size)) return 'over';
  // Nothing was open when it failed, and VevozudU has said so: only the lists are late.
  if (!before && toldFlat(core, contractId)) return 'over';
  // The next read tells all of a refusal; anything else may still be at work.
  if (isQuiet && (standing !== 'refused' || !view || view === seen)) return 'pending';
  if (!view || view === seen)
    return relies && toldFlat(core, contractId) ? 'over' : { ...failed, isOpen: false };
  const listed = positionOn(view.accountPositions, contractId);
  const position = listed && !toldClosed(core, listed) ? listed : hiddenOpen(core, contractId);
  if (position && isMeant(failed, position)) {
    const isAwaited = relies && isLeaving(position, view.accountOrders) && !isFillLate(core, failed);
    return isAwaited ? 'pending' : { ...failed, position, isOpen: true };
  }
  // It was to take off what the lists have yet to show.
  if (!before && !position && awaitsSight(core, contractId)) return 'pending';
  // An order that it was to cancel may have filled a moment ago, or will.
  const isEmpty = view.accountOrders.every(order => order.contractId !== contractId || isOver(core, order));
  if (position || isEmpty || relies) return 'over';
  // The orders of a position that has just ended may be listed for a moment longer.
  return isQuiet ? 'pending' : { ...failed, isOpen: false };
}

/** The exit that is followed on a contract, unless its position is off by now. */
function followed(core: Core, contractId: string): FollowedExit | undefined {
  const failed = core.lane.followed.get(contractId);
  return failed && judge(core, failed) !== 'over' ? failed : undefined;
}

/** The exits whose position may still be open, and whether a read has shown that since. */
export function failedExits(core: Core): Doubtful[] {
  return [...core.lane.followed.values()].flatMap(failed => {
    const now = judge(core, failed);
    if (now === 'over') core.lane.followed.delete(failed.contractId);
    if (typeof now === 'string') return [];
    failed.isTold = true;
    return now;
  });
}
