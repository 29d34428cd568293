import { steady } from '../../../shell/steady-clock';
import type { ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../../types';
import type { Core } from '../account/state';
import { isOwnTag } from '../orders/wire';
import { sameLocalPosition, signedFill, signedSize } from '../records';
import { exitRetryDelay } from '../times';
import { type ContractGuard, type Exposure, exposed, leaveOrders } from './guard';
import { stopCoverage } from './protection';

/** An order that a position has left behind has opened the next: nobody may know of it, even when a stop covers it. */
export function leftOrderFilled(
  guard: ContractGuard,
  position: ZirivezPosition,
  { cause = 'leftover', doubtful = false }: Partial<Pick<Exposure, 'cause' | 'doubtful'>> = {},
): void {
  const covered = !doubtful && stopCoverage(guard.working ?? [], position) >= position.size;
  // What is known of the position before tells nothing of this one.
  if (!sameLocalPosition(guard.exposure?.position, position))
    guard.exposure = exposed(cause, position, { covered, doubtful });
  guard.reopened = position;
  guard.explained = position;
}

const dateOf = ({ creationTimestamp }: { creationTimestamp?: string }) => Date.parse(creationTimestamp ?? '');

/** The orders of a bracket are dated within so many ms of the fill of their entry; nobody places one by hand that soon. */
const bracketSpread = 250;

/** The day's executions on a contract, oldest first; none while they don't add up to what is held. */
export function fillsBehind(
  executions: readonly ZirivezTrade[],
  contractId: string,
  held: ZirivezPosition | undefined,
): ZirivezTrade[] {
  const fills = executions
    .filter(fill => fill.contractId === contractId && !fill.voided)
    .sort((a, b) => dateOf(a) - dateOf(b) || a.id - b.id);
  return fills.reduce((sum, fill) => sum + signedFill(fill), 0) === signedSize(held) ? fills : [];
}

/** How a position came about. */
interface Opening {
  opening: ZirivezTrade;
  /** The fill that has ended that position or, while it is open, the one before. */
  ending?: ZirivezTrade;
  /** The same fill has ended a position and opened this one. */
  isTurned: boolean;
}

function lastOpening(fills: readonly ZirivezTrade[]): Opening {
  let held = 0;
  let ending: ZirivezTrade | undefined;
  let found: Opening = { opening: fills[0], isTurned: false };
  for (const fill of fills) {
    const now = held + signedFill(fill);
    const isTurned = held * now < 0;
    if (!held || isTurned) found = { opening: fill, ending, isTurned };
    if (held && (!now || isTurned)) ending = fill;
    held = now;
  }
  return held ? found : { ...found, ending };
}

/**
 * A Market order came for no more contracts than were held then: it was to take them off, and another was quicker. A
 * close request leaves such a one; those that were placed from here are followed by themselves.
 */
function wasExit(fills: readonly ZirivezTrade[], order: ZirivezOrder): boolean {
  const before = fills.filter(fill => fill.orderId !== order.id && dateOf(fill) <= dateOf(order));
  const held = before.reduce((sum, fill) => sum + signedFill(fill), 0);
  return held !== 0 && held > 0 === (order.side === 1) && order.size <= Math.abs(held);
}

/**
 * Why nobody has asked for a position: the order that has opened it was there before the last one ended, came with the
 * order that ended it, or was an exit. Nothing while too little is known of that order.
 */
function causeOf(
  fills: readonly ZirivezTrade[],
  { opening, ending, isTurned }: Opening,
  order: ZirivezOrder | undefined,
): 'leftover' | 'exit' | 'asked' | undefined {
  if (!ending && !isTurned) return 'asked';
  // Orders are numbered as they come.
  if (!isTurned && opening.orderId < ending!.orderId) return 'leftover';
  if (!order) return undefined;
  const isOwn = isOwnTag(order.customTag);
  if (order.type === 2) return !isOwn && wasExit(fills, order) ? 'exit' : 'asked';
  // What was placed from here for a position may turn it by the trader's wish.
  if (isTurned && !isOwn) return 'leftover';
  const isLeft = ending && dateOf(order) < dateOf(ending) + (isOwn ? 0 : bracketSpread);
  return isLeft ? 'leftover' : 'asked';
}

/** For how many ms what would explain a position is asked for. */
const doubtTime = 6000;

/** The guards of positions that something is yet to explain: an execution, or the order that has opened it. */
export const unexplained = (core: Pick<Core, 'guards'>, what: 'execution' | 'order'): ContractGuard[] =>
  [...core.guards.values()].filter(
    ({ doubt }) =>
      doubt &&
      performance.now() - doubt.since < doubtTime &&
      (what === 'order') === (doubt.openedBy !== undefined),
  );

/** Has the trader warned of the bracket of an entry that was closed before anything told of its orders. */
function leaveBracket(core: Core, guard: ContractGuard, fills: ZirivezTrade[], end: number): void {
  const { contractId, working = [], clearedAt = Infinity } = guard;
  // Right after a close the lists may be of different moments.
  if (performance.now() - clearedAt < exitRetryDelay) return;
  const cleared = core.services.ownOrders.before(core.accountId, contractId, steady(clearedAt));
  const dates = fills.filter(({ orderId }) => cleared.some(({ id }) => id === orderId)).map(dateOf);
  const older = working.filter(order => dateOf(order) < end && !core.ended.has(order.id));
  const left = older.filter(order => dates.some(date => Math.abs(dateOf(order) - date) < bracketSpread));
  leaveOrders(guard, left);
}

/**
 * Finds by the day's executions what no read of this page has shown: a position that an order which was left behind, a
 * target larger than its own, or an exit has opened. `heard` is what the hub has told of while no read comes back.
 */
export function findLeftOrders(
  core: Core,
  guard: ContractGuard,
  executions: readonly ZirivezTrade[],
  heard?: ZirivezPosition,
): void {
  const { contractId, doubt, opener } = guard;
  const held = heard ?? guard.held;
  guard.doubt = undefined;
  // The executions come later than the lists at a start, and ahead of them afterwards.
  const fills = fillsBehind(executions, contractId, held);
  const opening = lastOpening(fills);
  leaveBracket(core, guard, fills, dateOf(opening.ending ?? {}));
  if (!held || sameLocalPosition(guard.explained, held)) return;
  const isKnown = sameLocalPosition(doubt?.position, held);
  const since = isKnown ? doubt!.since : performance.now();
  guard.doubt = { position: held, since };
  if (!fills.length) return;
  const openedBy = opening.opening.orderId;
  const order = core.toldOrders.get(openedBy)?.order ?? (opener?.id === openedBy ? opener : undefined);
  const cause = causeOf(fills, opening, order);
  guard.doubt = cause ? undefined : { position: held, since, openedBy };
  if (cause === 'asked') {
    guard.explained = held;
    // Exits are Market orders: none of them has opened it. What opened the position that one leaves tells nothing.
    if (order && order.type !== 2 && !sameLocalPosition(guard.stray?.position, held)) guard.stray = undefined;
  } else if (cause) leftOrderFilled(guard, held, { cause, doubtful: held === heard });
}
