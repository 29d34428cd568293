import { counted } from '../../../shell/french';
import type { Outcome } from '../../action-result';
import { maxAge } from '../../freshness';
import type { BracketLevel } from '../../targets/types';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { positionOn, sameLocalPosition } from '../records';
import { exitRetryDelay, surelyListed } from '../times';
import type { LocalLevels, OrderBody, ProtectionTag, ZirivezInventory } from '../types';
import { stopCoverage } from './protection';

/** For how many ms after a close that failed on its orders the next one goes past them. */
const insistence = 60_000;

/** The levels that this page watches for a position: armed, then hit, then exiting until a read shows it gone. */
export interface LocalPlan {
  position: ZirivezPosition;
  /** Reads begun before this know nothing of the plan's position. */
  since: number;
  levels: LocalLevels;
  /** Only prints from these times on count; they are the exchange's times. */
  armedAt: LocalLevels;
  /** Levels that the trader has set himself. */
  byHand: Partial<Record<ProtectionTag, true>>;
  hit?: 'TP' | 'SL';
  exit?: { attempts: number; running: boolean; failed: boolean };
  /** On the monotonic clock: one that is set back must not hold an exit. */
  nextExitAt: number;
}

/** A Market entry whose fills are awaited, to arm its levels. */
export interface PendingLocalBracket {
  orderId: number;
  payload: OrderBody;
  localLevels: readonly BracketLevel[];
  initial?: ZirivezPosition;
  sentAt: number;
  /** The filled contracts that the plan covers already. */
  armedSize: number;
  /** Its position has been open for too long without it: the trader is warned while it is still awaited. */
  overdue?: boolean;
  retry: number;
  retryDue: boolean;
}

/** A position that was meant to have a stop and may have none. */
export interface Exposure {
  /** A close took its stops away, a reversal its local stop, its local bracket was never armed, or nobody wanted it. */
  cause: 'close' | 'reversal' | 'bracket' | 'leftover' | 'exit';
  since: number;
  /** As last read; that of a bracket may be yet to show. */
  position?: ZirivezPosition;
  covered: boolean;
  /** Stops that are cancelled, even if the lists still show them. */
  cancelled: Set<number>;
  /** Stops whose cancellation has left without a clear answer yet, and nothing was read since. */
  asked?: Set<number>;
  /** Only the hub has told of it: whether it has a stop isn't known. */
  doubtful?: boolean;
  /** When a close took the first of its stops away, on the monotonic clock. */
  bareSince?: number;
  /** The trader has been warned: further attempts to close don't hide it. */
  told?: boolean;
  /** An accepted close has until then, on the monotonic clock, to show in the lists. */
  quietUntil?: number;
  /** The distances that were asked for. */
  levels?: readonly BracketLevel[];
}

/** An exit that left on lists which may have been late, or beside another: it opens a position if its own was gone. */
export interface StrayOrder {
  /** The position that it was meant for. */
  position: ZirivezPosition;
  /** When it was last known to be out. */
  since: number;
}

/** A position of which nobody knows yet how it came about. */
export interface Doubt {
  position: ZirivezPosition;
  /** On the monotonic clock. */
  since: number;
  /** The order that has opened it, of which nothing else is known. */
  openedBy?: number;
}

/** What this page guards of one account on one contract. It outlives sessions, replays and changes of the chart. */
export interface ContractGuard {
  readonly contractId: string;
  /** Account and contract, in words. */
  label: string;
  plan?: LocalPlan;
  bracket?: PendingLocalBracket;
  exposure?: Exposure;
  /** Orders that a close couldn't cancel, until a read shows them gone. */
  leftovers?: number[];
  /** When a close last cancelled all orders that were known, on the monotonic clock. */
  clearedAt?: number;
  /** The position whose last close was held up, until when, on the monotonic clock, the next one isn't. */
  heldClose?: { position: ZirivezPosition; until: number };
  stray?: StrayOrder;
  /** The position and the orders of the last read. */
  held?: ZirivezPosition;
  working?: ZirivezOrder[];
  /** The order that has opened a position, as a search has found it. Late lists may still show it working. */
  opener?: ZirivezOrder;
  /** The position of which it is known whether a left order has opened it. */
  explained?: ZirivezPosition;
  /** The position of which that is yet to be found out. */
  doubt?: Doubt;
  /** The position that a left order or an exit has opened, until the trader has taken note of it. */
  reopened?: ZirivezPosition;
  /** Since when nobody watches the plan. */
  unwatchedSince?: number;
}

/** The guard of a contract, made when first needed. */
export function guardOf(
  guards: Map<string, ContractGuard>,
  contractId: string,
  label: string,
): ContractGuard {
  const guard = guards.get(contractId) ?? { contractId, label };
  guards.set(contractId, guard);
  return guard;
}

/** Sets one level, beside the other if that protects the same trade. */
export function armLevel(
  guard: ContractGuard,
  position: ZirivezPosition,
  level: { tag: ProtectionTag; price: number; from: number; byHand?: true },
): void {
  const { tag, price, from, byHand } = level;
  const kept = sameLocalPosition(guard.plan?.position, position) ? guard.plan : undefined;
  guard.plan = {
    position,
    since: Date.now(),
    levels: { ...kept?.levels, [tag]: price },
    armedAt: { ...kept?.armedAt, [tag]: from },
    byHand: { ...kept?.byHand, [tag]: byHand },
    nextExitAt: kept?.nextExitAt ?? 0,
  };
  // Whoever protects the position knows it.
  if (tag === 'SL1') guard.exposure = guard.reopened = undefined;
}

/** Takes one level away, and the plan with its last. */
export function disarmLevel(guard: ContractGuard, tag: ProtectionTag): void {
  const { plan } = guard;
  if (!plan) return;
  const { [tag]: _gone, ...levels } = plan.levels;
  const called = plan.hit === tag.slice(0, 2) ? { hit: undefined, exit: undefined } : {};
  guard.plan = Object.keys(levels).length ? { ...plan, levels, ...called } : undefined;
}

/** Ends the plan and the wait for fills. */
export function disarm(guard: ContractGuard | undefined): void {
  if (guard) guard.plan = guard.bracket = undefined;
}

/** Begins to follow a position that may have no stop. */
export const exposed = (
  cause: Exposure['cause'],
  position: ZirivezPosition | undefined,
  known?: Partial<Exposure>,
): Exposure => ({ cause, position, since: Date.now(), covered: false, cancelled: new Set(), ...known });

/** A reversal was accepted: the levels end, and the position that had a stop is followed until it is gone. */
export function reversalSent(guard: ContractGuard | undefined): void {
  if (guard?.plan?.levels.SL1 !== undefined) {
    const quietUntil = performance.now() + exitRetryDelay;
    guard.exposure = exposed('reversal', guard.plan.position, { quietUntil });
  }
  disarm(guard);
}

/**
 * Judges a print: the stop before the target, and the first touch stays. A print dated after `now` counts: this
 * computer's clock is slow then.
 */
export function observePrint(plan: LocalPlan, price: number, time: number, now: number): void {
  if (plan.hit || !Number.isFinite(price) || !(now - time <= maxAge.price)) return;
  const { levels, armedAt } = plan;
  const direction = plan.position.type === 1 ? 1 : -1;
  const reached = (tag: ProtectionTag, towards: number) =>
    time >= (armedAt[tag] ?? Infinity) && towards * (price - (levels[tag] ?? Number.NaN)) >= 0;
  if (reached('SL1', -direction)) plan.hit = 'SL';
  else if (reached('TP1', direction)) plan.hit = 'TP';
}

/** A close that may stand gets its time to show in the lists before a level asks for another. */
export function closeRequested(guard: ContractGuard | undefined, outcome: Outcome): void {
  const now = performance.now();
  if (guard?.plan && outcome !== 'refused') guard.plan.nextExitAt = now + exitRetryDelay;
  if (guard?.exposure && outcome === 'accepted') guard.exposure.quietUntil = now + exitRetryDelay;
}

/** A close asks to cancel a stop of the position; `sure` once VevozudU has agreed. */
export function stopWithdrawn(
  guard: ContractGuard,
  position: ZirivezPosition,
  { id, sure }: { id: number; sure: boolean },
): void {
  const { cancelled = new Set<number>(), asked = new Set<number>(), told, covered } = guard.exposure ?? {};
  const bareSince = (!covered && guard.exposure?.bareSince) || performance.now();
  if (sure) {
    cancelled.add(id);
    asked.delete(id);
  } else asked.add(id);
  guard.exposure = exposed('close', position, { cancelled, asked, told, bareSince });
}

/** A close of the position was held up, by its orders or by lists that can't be read. */
export function holdClose(guard: ContractGuard, position: ZirivezPosition): void {
  guard.heldClose = { position, until: performance.now() + insistence };
}

/** A close of the position was held up a moment ago: the next no longer is. */
export const wasHeld = ({ heldClose }: ContractGuard, position: ZirivezPosition | undefined): boolean =>
  sameLocalPosition(heldClose?.position, position) && performance.now() < heldClose!.until;

/** A close on the contract was held up a moment ago: the trader has been told why, and asks again for what stands there. */
export const wasToldOfHold = ({ heldClose }: ContractGuard): boolean =>
  performance.now() < (heldClose?.until ?? Number.NEGATIVE_INFINITY);

/** Those of the listed orders that may still work: the lists can be later than a cancellation. */
const notCancelled = <Order extends { id: number }>({ exposure }: ContractGuard, orders: readonly Order[]) =>
  orders.filter(({ id }) => !exposure?.cancelled.has(id));

/** A stop among these orders covers the position. That is safe, and after a close the stop would open a new one. */
export const isCovered = (guard: ContractGuard, position: ZirivezPosition, orders: readonly ZirivezOrder[]) =>
  stopCoverage(notCancelled(guard, orders), position) >= position.size;

/** A close is about to go past these orders: the trader is warned of them until they are gone. */
export function leaveOrders(guard: ContractGuard, orders: readonly { id: number }[]): void {
  const left = notCancelled(guard, orders).map(({ id }) => id);
  if (left.length) guard.leftovers = [...new Set([...(guard.leftovers ?? []), ...left])];
}

/** The levels of an entry take too long to be armed: its position is without a stop meanwhile. */
export function bracketOverdue(guard: ContractGuard, position: ZirivezPosition): void {
  const { bracket } = guard;
  if (!bracket || bracket.overdue) return;
  bracket.overdue = true;
  guard.exposure ??= exposed('bracket', position, { levels: bracket.localLevels });
}

/** The levels that an entry asked for won't be armed by themselves. */
export function bracketLost(
  guard: ContractGuard,
  levels: readonly BracketLevel[],
  position: ZirivezPosition | undefined,
): void {
  guard.bracket = undefined;
  guard.exposure = exposed('bracket', position, { levels });
}

/** For so many ms after a list has shown a position, its executions may be yet to come. */
const explainTime = 1000;

/** Takes a position that a stray order may have opened for an exposure, until the lists have had their time. */
function followStray(guard: ContractGuard, position: ZirivezPosition | undefined, readAt: number): void {
  const { stray } = guard;
  if (!stray || readAt < stray.since) return;
  const { since, position: own } = stray;
  const isNew = position && position.type !== own.type;
  // The executions tell in a moment what has opened it: they come after the list as often as before it.
  if (isNew && performance.now() - (guard.doubt?.since ?? -Infinity) < explainTime) return;
  if (isNew) {
    guard.exposure = exposed('exit', position, { since });
    guard.reopened = position;
  }
  if (isNew || readAt - since > surelyListed) guard.stray = undefined;
}

/** Keeps what a read shows of the contract. */
export function noteContract(guard: ContractGuard, read: ZirivezInventory): void {
  guard.held = positionOn(read.accountPositions, guard.contractId);
  guard.working = read.accountOrders.filter(({ contractId }) => contractId === guard.contractId);
  if (guard.reopened && !sameLocalPosition(guard.reopened, guard.held)) guard.reopened = undefined;
}

/**
 * Follows a read that `noteContract` has taken. True when it ended a plan because another position has taken the place of
 * its own.
 */
export function observeRead(guard: ContractGuard, { startedAt, accountOrders }: ZirivezInventory): boolean {
  const { held: position, working = [] } = guard;
  followStray(guard, position, startedAt);
  const { plan, exposure } = guard;
  if (exposure && startedAt >= exposure.since) {
    const gone = exposure.position && !sameLocalPosition(exposure.position, position);
    exposure.position = position;
    exposure.asked = undefined;
    exposure.doubtful = false;
    exposure.covered = !position || isCovered(guard, position, working);
    if (gone || (exposure.covered && startedAt - exposure.since > surelyListed)) guard.exposure = undefined;
  }
  const left = guard.leftovers?.filter(id => accountOrders.some(order => order.id === id));
  guard.leftovers = left?.length ? left : undefined;
  if (!plan || startedAt < plan.since) return false;
  if (position && sameLocalPosition(plan.position, position)) plan.position = position;
  else guard.plan = undefined;
  return !guard.plan && !!position;
}

/** Nobody knows whether the position still has its stop. */
export const hasUncertainStop = (guard: ContractGuard | undefined): boolean =>
  !!guard?.exposure?.doubtful || !!guard?.exposure?.asked?.size;

/** What is known of the stops of a position that isn't covered. "SANS STOP" is kept for one that has none. */
export function stopState(guard: ContractGuard, position: ZirivezPosition): string {
  if (hasUncertainStop(guard)) return 'STOP INCERTAIN';
  const covered = stopCoverage(notCancelled(guard, guard.working ?? []), position);
  return covered ? `protégée sur ${counted(covered, 'contrat')} seulement` : 'SANS STOP';
}

/** The position that is open without enough stops, against the trader's intent. */
export function unprotectedPosition({ exposure, plan, bracket }: ContractGuard): ZirivezPosition | undefined {
  const isAwaited = bracket && !bracket.overdue;
  return exposure?.covered || isAwaited || plan?.levels.SL1 !== undefined ? undefined : exposure?.position;
}
